import type { ShellCommand, ShellCommandContext, ShellCommandResult } from '../../contracts.ts'
import { withOutputRoute } from '../../launch/output-route.ts'
import { dropHandoff } from '../../launch/run-native.ts'
import { stagesOf } from './run-words.ts'

type Answered = ShellCommandResult & { statuses: number[] }
export type FindCommand = (name: string, context: ShellCommandContext) => Promise<ShellCommand>

/** Runs the stages that a rewritten script put into words, each reading what the one before it writes. */
export async function runStages(args: readonly string[], context: ShellCommandContext, find: FindCommand): Promise<Answered> {
  const stages = stagesOf(args)
  const commands = await Promise.all(stages.map(({ words: [name = ''] }) => find(name, context)))
  const ends: (() => Promise<ShellCommandResult>)[] = []
  let input: Uint8Array | undefined
  let handed: string | undefined
  for (const [index, { route, variables, words }] of stages.entries()) {
    const given: ShellCommandContext = Object.defineProperties({} as ShellCommandContext, Object.getOwnPropertyDescriptors(context))
    if (index > 0) Object.defineProperty(given, 'stdin', { value: input ?? new Uint8Array() })
    const stage = Object.assign(given, {
      env: new Map([...context.env, ...Object.entries(variables)]),
      offerPipeHandoff: commands[index + 1]?.acceptsPipeHandoff ?? false,
      ...(handed !== undefined && { stdinHandoff: handed }),
    })
    const before = handed
    try {
      const result = await withOutputRoute(route, () => commands[index].execute(words.slice(1), stage))
      handed = result.pipeHandoff?.token
      input = result.binaryStdout ?? Buffer.from(result.stdout)
      ends.push(async () => (result.pipeHandoff ? result.pipeHandoff.settle() : result))
    } finally {
      // A command that read nothing must not leave the one before it waiting for a reader.
      if (before !== undefined) dropHandoff(before)
    }
  }
  const results = await Promise.all(ends.map((settle) => settle()))
  const statuses = results.map(({ exitCode }) => exitCode)
  const last = results.at(-1) ?? { exitCode: 0, stdout: '', stderr: '' }
  return { ...last, stderr: results.map(({ stderr }) => stderr).join(''), statuses }
}
