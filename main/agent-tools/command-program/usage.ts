/*
 * Writes the help block for one capability: an indented synopsis line, then its summary, extra
 * help and flag descriptions, indented further. The fields come from howFieldsAreRead, the same
 * split that parsing uses, and synopsisWord gives each its notation.
 */
import type { Capability } from '../capabilities/capability.ts'
import { howFieldsAreRead, type Field } from './fields.ts'

/** A capability's lines in the usage of its command. */
export function cliUsage(capability: Capability): string {
  const { cli } = capability.surfaces
  // A capability that has no command line surface yields an empty string, not an error.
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
  // Flags without a description get no line here, but they still appear in the synopsis.
  const help = [
    capability.summary,
    ...(cli.help ? cli.help.split('\n') : []),
    ...flagged.flatMap(({ description, flag }) => (description ? [`--${flag}: ${description}`] : [])),
  ]
  return [`  ${synopsis.join(' ')}`, ...help.map((line) => (line ? `      ${line}` : ''))].join('\n')
}

/** A field as its subcommand's synopsis shows it. */
export function synopsisWord(field: Field, { positional, rest }: { positional: boolean; rest: boolean }): string {
  const { choices, flag, kind, name, required } = field
  if (positional) {
    // A list shows dots even if it isn't the last field: a required `ids` gives `<ids>...`.
    const word = `${kind === 'json' ? `'<${name}>'` : `<${name}>`}${rest || kind === 'list' ? '...' : ''}`
    return required ? word : `[${word}]`
  }
  switch (kind) {
    case 'boolean':
      return `[--${flag}]`
    case 'list':
      // The dots stand outside the brackets because the whole flag is repeated for each item, as
      // in `--tag a --tag b`.
      return `[--${flag} <${flag}>]...`
    case 'pairs':
      return `[--${flag} <key>=<value>]...`
    case 'json':
      return `[--${flag} '<json>']`
    case 'number':
    case 'value': {
      const word = `--${flag} ${choices ? choices.join('|') : `<${flag}>`}`
      return required ? word : `[${word}]`
    }
  }
}
