/*
 * Builds the shell command behind one word of the program, such as `tesselwick chats`, from the
 * capabilities registered under that word. The scope's role decides once, at creation, between a
 * command that refuses every call and one that works. The working one picks a subcommand by its
 * first word, has parseArgs read the other words, and runs it. Errors thrown on that path come
 * back as exit status 1 with a message on stderr.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { withLineEnd } from '@tesselwick/shared/with-line-end.ts'
import { defineCommand, type CallScope, type ShellCommand, type ShellCommandResult } from '../../shell/contracts.ts'
import { noteRoleRefusal, refusedForRole, unavailableReason } from '../capabilities/availability.ts'
import type { Capability } from '../capabilities/capability.ts'
import { CAPABILITIES } from '../capabilities/registry.ts'
import { parseArgs } from './parse-args.ts'
import { capabilitiesOf, cliSubcommands, subcommandNames } from './subcommand.ts'

type GeneratedCommand = {
  /** The subcommand to run when none is given. */
  bare?: string
  /** The full name, as in `tesselwick <word>`. */
  name: string
  scope: CallScope
  /** Builds the command's usage text around that of its subcommands. */
  usage: (subcommands: string) => string
  word: string
}

const HELP: readonly (string | undefined)[] = ['help', '--help', '-h']
const isHelpFlag = (word: string) => word === '--help' || word === '-h'

export const printed = (stdout: string): ShellCommandResult => ({ exitCode: 0, stdout, stderr: '' })
export const failed = (stderr: string): ShellCommandResult => ({ exitCode: 1, stdout: '', stderr: withLineEnd(stderr) })

/** Creates a command of the shell's program from all capabilities whose first word is `word`. */
export function generatedCommand(
  { bare, name, scope, usage: wrap, word }: GeneratedCommand,
  registry: readonly Capability[] = CAPABILITIES,
): ShellCommand {
  const capabilities = capabilitiesOf(word, registry)
  // `every` is also true for an empty list, so a word without capabilities gets the refusing
  // command too. One usable capability is enough for the working command.
  if (capabilities.every((capability) => unavailableReason(capability, scope.role) !== undefined)) {
    const isForRole = capabilities.some((capability) => refusedForRole(capability, scope.role))
    return defineCommand(name, async ([first]) => {
      if (isForRole) noteRoleRefusal(scope.sessionId, first === undefined ? name : `${name} ${first}`)
      // The reason given is that of the subcommand asked for. If there is no first word, or an
      // unknown one, the first capability's reason stands in for it.
      const asked = capabilities.find((capability) => subcommandNames(capability).includes(first)) ?? capabilities.at(0)
      return failed(`${name}: ${(asked && unavailableReason(asked, scope.role)) ?? `${name} is not available on this computer.`}`)
    })
  }
  const { subcommands, usage: blocks } = cliSubcommands(word, registry)
  const usage = withLineEnd(wrap(blocks.join('\n')))
  return defineCommand(name, async (given, context) => {
    // A leading flag belongs to the bare subcommand: with `list` as bare, `--since 2h` is read as
    // `list --since 2h`. `--help` is left out of this so that it still prints the usage.
    const isForBare = bare !== undefined && given[0]?.startsWith('--') && given[0] !== '--help'
    const [chosen = bare, ...words] = isForBare ? [bare, ...given] : given
    // This comes before parsing, so a help flag among the later words prints the usage and nothing
    // runs. The plain word `help` counts only in first place.
    if (chosen === undefined || HELP.includes(chosen) || words.some(isHelpFlag)) return printed(usage)
    const subcommand = subcommands.get(chosen)
    if (!subcommand) return failed(`${name}: unknown subcommand "${chosen}".\n\n${usage}`)
    try {
      const args = parseArgs(subcommand.args, words, `${name} ${chosen}`, subcommand.usage)
      // The `await` keeps a rejected run inside this `try`. Without it the rejection would pass
      // the `catch` and reach the shell as an exception.
      return await subcommand.run(args, scope, context)
    } catch (error) {
      return failed(`${name}: ${messageOf(error)}`)
    }
  })
}
