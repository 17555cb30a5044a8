/*
 * Defines the shell command `office`, which picks a subcommand by its first word and turns the
 * outcome into output and an exit code. Subcommands add to the lines and problems of one shared
 * `OfficeRun` and throw when they can't go on. Wrong usage gives 2, other problems or a failed
 * check give 1, and success gives 0.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { defineCommand, type ShellCommand } from '../../../shell/contracts.ts'
import { OfficeRun } from './office-run.ts'
import { OFFICE_USAGE, UsageError } from './usage.ts'

const OFFICE_COMMAND = 'office'

type Subcommand = (run: OfficeRun, words: readonly string[]) => Promise<void>

/** Loaded only when needed: reading workbooks takes a large library, which would slow down the start of every shell. */
const SUBCOMMANDS: Readonly<Record<string, () => Promise<Subcommand>>> = {
  convert: async () => (await import('./convert.ts')).convert,
  recalc: async () => (await import('./recalc.ts')).recalc,
  render: async () => (await import('./render.ts')).render,
}

const ended = (lines: readonly string[]) => lines.map((line) => `${line}\n`).join('')

/** Lets the agent look at office documents, convert them, and recalculate workbooks. */
export function createOfficeCommand(chatId: ChatId): ShellCommand {
  return defineCommand(OFFICE_COMMAND, async ([name, ...words], context) => {
    if (name === undefined) return { exitCode: 2, stdout: OFFICE_USAGE, stderr: '' }
    if (['--help', '-h', 'help'].includes(name)) return { exitCode: 0, stdout: OFFICE_USAGE, stderr: '' }
    const run = await OfficeRun.open(chatId, context)
    try {
      // Without `hasOwn`, a word such as `toString` would find an inherited function and be called
      // as a loader.
      const load = Object.hasOwn(SUBCOMMANDS, name) ? SUBCOMMANDS[name] : undefined
      if (!load) throw new UsageError(`unknown subcommand ${name}`)
      const subcommand = await load()
      await subcommand(run, words)
    } catch (error) {
      const message = `office: ${messageOf(error)}`
      // Lines gathered before an error are still printed, here as well as below.
      if (error instanceof UsageError) return { exitCode: 2, stdout: ended(run.lines), stderr: `${message}\n${OFFICE_USAGE}` }
      run.problems.push(message)
    }
    return { exitCode: run.problems.length > 0 || run.failed ? 1 : 0, stdout: ended(run.lines), stderr: ended(run.problems) }
  })
}
