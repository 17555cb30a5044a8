/*
 * Turns the capabilities of one command word into subcommands that can be run, and writes their
 * usage. The accepted arguments and the usage both come from howFieldsAreRead, so what is parsed
 * and what is shown stay in step. On a run, rawInput builds the input, dispatch makes the call,
 * and the answer is printed, saved to a file or turned into an exit status. Other failures leave
 * as exceptions, which generatedCommand words for the shell.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { withLineEnd } from '@tesselwick/shared/with-line-end.ts'
import type { CallScope, ShellCommandContext, ShellCommandResult } from '../../shell/contracts.ts'
import { answerFiles } from '../capabilities/answer-files.ts'
import { capabilityContexts } from '../capabilities/call-contexts.ts'
import type { Capability, CapabilityError } from '../capabilities/capability.ts'
import { dispatch } from '../capabilities/dispatch.ts'
import { CAPABILITIES } from '../capabilities/registry.ts'
import { type Field, howFieldsAreRead } from './fields.ts'
import type { ArgumentDescription, ParsedArgs } from './parse-args.ts'
import { rawInput } from './raw-input.ts'

type Subcommand = {
  /**
   * `run` relies on arguments that were parsed with this description, because it looks up flags by
   * the names listed here.
   */
  args: ArgumentDescription
  usage: string
  /** Throws if the call failed. */
  run: (args: ParsedArgs, scope: CallScope, context: ShellCommandContext) => Promise<ShellCommandResult>
}

/** Turns a capability into a subcommand whose flags and words come from its input. */
function cliSubcommand(capability: Capability, registry: readonly Capability[] = CAPABILITIES): Subcommand {
  // `json` and `out` are added to the flags of each subcommand. They steer the output and are no
  // fields of the input, so rawInput doesn't copy them unless a field has the same flag.
  const { flagged, positional, takesTheRest } = howFieldsAreRead(capability)
  const flagsOf = (...kinds: string[]) => flagged.filter(({ kind }) => kinds.includes(kind)).map(({ flag }) => flag)
  return {
    args: {
      boolean: ['json', ...flagsOf('boolean')],
      value: ['out', ...flagsOf('json', 'list', 'number', 'pairs', 'value')],
      repeatable: flagsOf('list', 'pairs'),
      ...(!takesTheRest && { maxPositional: positional.length }),
    },
    usage: cliUsage(capability),
    async run(args, scope, shell) {
      // As JSON, the file gets the whole result, which names the files in the answer.
      const files = answerFiles({ layout: scope.layout, shell, out: args.has('json') ? undefined : args.value('out') })
      const context = capabilityContexts(scope, 'cli')({ shell, files })
      // rawInput runs before dispatch, so an argument it refuses throws before the capability is
      // called.
      const answer = await dispatch(capability.name, rawInput(capability, args, shell.stdin), context, registry)
      if (answer.error) return stopped(answer.error)
      // `isSaved` has to be asked after dispatch has finished, because the capability gets the
      // same `files` object through its context and may save the answer during the call.
      return printed(capability, answer.input as Record<string, unknown>, answer.output, args, { ...shell, isSaved: files.isSaved() })
    },
  }
}

/** Waiting for the person or for a guide to be read is not a failure, so it gets an exit status of its own. */
function stopped({ kind, message }: CapabilityError): ShellCommandResult {
  if (kind === 'card') return { exitCode: 2, stdout: '', stderr: withLineEnd(message) }
  if (kind === 'read-first') return { exitCode: 3, stdout: '', stderr: withLineEnd(message) }
  // The thrown message is caught in generatedCommand and ends as exit status 1. That keeps 2 and 3
  // distinct for the two kinds above.
  throw new Error(message)
}

async function printed(
  capability: Capability,
  input: Record<string, unknown>,
  output: unknown,
  args: ParsedArgs,
  { cwd, fs, isSaved }: Pick<ShellCommandContext, 'cwd' | 'fs'> & { isSaved: boolean },
): Promise<ShellCommandResult> {
  // This is rendered even if `--json` or `--out` is given, because the exit status comes from it.
  // A command that uses renderOutcomes thus still exits with 1 after a failed change when its
  // result is printed as JSON.
  const rendered = capability.render?.(output, input)
  const exitCode = rendered?.exitCode ?? 0
  // JSON.stringify returns undefined for an undefined output. The fallback keeps the JSON form
  // parseable, while the text form below falls back to an empty string.
  const asJSON = () => withLineEnd(JSON.stringify(output) ?? 'null')
  const asText = () => withLineEnd(capability.text?.(output) ?? JSON.stringify(output) ?? '')
  const out = args.value('out')
  // If the call already saved its answer, writing here would replace that file, so the normal
  // output is printed instead.
  if (out !== undefined && !isSaved) {
    const body = args.has('json') ? asJSON() : asText()
    try {
      await fs.writeFile(fs.resolvePath(cwd, out), body)
    } catch (error) {
      throw new Error(`cannot write ${out}: ${messageOf(error)}`, { cause: error })
    }
    // The trailing line end would count as one more line, so it is cut before describing. A body
    // of `a`, line end, `b`, line end is reported as 2 lines and 3 bytes, though the file holds 4.
    const text = body.trimEnd()
    return { exitCode, stdout: `Wrote ${out}: ${describeWritten(text)}, ${Buffer.byteLength(text)} bytes.\n`, stderr: '' }
  }
  if (args.has('json')) return { exitCode, stdout: asJSON(), stderr: '' }
  return rendered ? { exitCode, stdout: rendered.stdout, stderr: rendered.stderr ?? '' } : { exitCode, stdout: asText(), stderr: '' }
}

/** Returns a command's subcommands by name and alias, and their usage in the registry's order. */
export function cliSubcommands(
  word: string,
  registry: readonly Capability[] = CAPABILITIES,
): { subcommands: ReadonlyMap<string, Subcommand>; usage: string[] } {
  const subcommands = new Map<string, Subcommand>()
  const usage: string[] = []
  for (const capability of capabilitiesOf(word, registry)) {
    const subcommand = cliSubcommand(capability, registry)
    // Aliases share one Subcommand object, and its usage is added once per capability, not once
    // per name.
    for (const name of subcommandNames(capability)) subcommands.set(name, subcommand)
    usage.push(subcommand.usage)
  }
  return { subcommands, usage }
}

/** Returns a subcommand's name and its aliases. */
export const subcommandNames = ({ surfaces: { cli } }: Capability): string[] => (cli ? [cli.words[1], ...(cli.aliases ?? [])] : [])

/**
 * A capability without a `cli` surface compares undefined with the word and drops out. Filtering
 * keeps the registry's order, which the usage follows.
 */
export const capabilitiesOf = (word: string, registry: readonly Capability[]): Capability[] =>
  registry.filter(({ surfaces }) => surfaces.cli?.words[0] === word)

/** Returns a capability's lines in the usage of its command. */
function cliUsage(capability: Capability): string {
  const { cli } = capability.surfaces
  if (!cli) return ''
  const { flagged, positional, takesTheRest } = howFieldsAreRead(capability)
  const [command, subcommand] = cli.words
  const synopsis = [
    'tesselwick',
    command,
    [subcommand, ...(cli.aliases ?? [])].join('|'),
    ...positional.map((field) => synopsisWord(field, { positional: true, rest: takesTheRest && field === positional.at(-1) })),
    ...flagged.map((field) => synopsisWord(field, { positional: false, rest: false })),
    ...(cli.stdin ? ["[<<'EOF' ... EOF]"] : []),
  ]
  const help = [
    capability.summary,
    ...(cli.help ? cli.help.split('\n') : []),
    ...flagged.flatMap(({ description, flag }) => (description ? [`--${flag}: ${description}`] : [])),
  ]
  // Empty help lines stay empty, so that the indentation leaves no trailing spaces.
  return [`  ${synopsis.join(' ')}`, ...help.map((line) => (line ? `      ${line}` : ''))].join('\n')
}

/** Returns a field as the subcommand's synopsis shows it. */
function synopsisWord(field: Field, { positional, rest }: { positional: boolean; rest: boolean }): string {
  const { choices, flag, kind, name, required } = field
  if (positional) {
    // The single quotes remind the reader that JSON must be quoted in a shell. A required last
    // field `text` that takes the rest shows as `<text>...`, an optional one as `[<text>...]`.
    const word = `${kind === 'json' ? `'<${name}>'` : `<${name}>`}${rest || kind === 'list' ? '...' : ''}`
    return required ? word : `[${word}]`
  }
  switch (kind) {
    case 'boolean':
      return `[--${flag}]`
    case 'list':
      return `[--${flag} <${flag}>]...`
    case 'pairs':
      return `[--${flag} <key>=<value>]...`
    case 'json':
      return `[--${flag} '<json>']`
    case 'number':
    case 'value': {
      // Choices replace the placeholder: an optional flag `sort` with the choices `new` and `old`
      // shows as `[--sort new|old]`.
      const word = `--${flag} ${choices ? choices.join('|') : `<${flag}>`}`
      return required ? word : `[${word}]`
    }
  }
}

const KEYS_SHOWN = 8
const MAX_KEY_LENGTH = 40

/** Describes a result that was written to a file in a few words, so that the agent knows whether to open it. */
export function describeWritten(body: string): string {
  let value: unknown
  try {
    value = JSON.parse(body)
  } catch {
    return `text, ${body.split('\n').length} lines`
  }
  if (Array.isArray(value)) return `JSON, an array of ${value.length}`
  // `typeof null` is `object`, so null needs its own test; without it Object.keys would throw.
  if (typeof value !== 'object' || value === null) return 'JSON'
  const keys = Object.keys(value)
  // JSON.stringify quotes and escapes each key, so a line break inside a key can't split the
  // one-line message.
  const shown = keys.slice(0, KEYS_SHOWN).map((key) => JSON.stringify(startOfText(key, MAX_KEY_LENGTH)))
  // An object with 10 keys names 8 of them and ends in ` and 2 more`. With exactly 8, nothing is
  // added.
  const more = keys.length > KEYS_SHOWN ? ` and ${keys.length - KEYS_SHOWN} more` : ''
  return `JSON, an object with keys ${shown.join(', ')}${more}`
}
