import { quoted, withoutValue } from './verdict.ts'

type OptionKind = 'flag' | 'value'
type OptionTable = ReadonlyMap<string, OptionKind>
/** Answers what is refused in an option's value, or nothing. */
export type ValueCheck = (option: string, value: string) => string | undefined

export const optionTable = (flags: Iterable<string>, values: Iterable<string>): OptionTable =>
  new Map<string, OptionKind>([
    ...Array.from(flags, (option): [string, OptionKind] => [option, 'flag']),
    ...Array.from(values, (option): [string, OptionKind] => [option, 'value']),
  ])

type ClusterRead = { consumed: number; refused?: string | undefined }

type ClusterRules = {
  letters: OptionTable
  checkValue: ValueCheck
  /** Off where a value is never part of its cluster. */
  joinsValues?: boolean
}

/** Reads letters such as those of `-aux` or `aux`: what is refused of them, and how many arguments after it are theirs. */
export function readCluster(
  { checkValue, joinsValues = true, letters }: ClusterRules,
  argument: string,
  next: string | undefined,
): ClusterRead {
  const dash = argument.startsWith('-') ? '-' : ''
  const cluster = argument.slice(dash.length)
  for (let at = 0; at < cluster.length; at++) {
    const letter = cluster.charAt(at)
    const kind = letters.get(letter)
    if (!kind) return { consumed: 0, refused: quoted(dash + letter) }
    if (kind === 'flag') continue
    const joined = cluster.slice(at + 1)
    if (joined) return { consumed: 0, refused: joinsValues ? checkValue(letter, joined) : quoted(cluster) }
    if (next === undefined) return { consumed: 0, refused: withoutValue(dash + letter) }
    return { consumed: 1, refused: checkValue(letter, next) }
  }
  return { consumed: 0 }
}
