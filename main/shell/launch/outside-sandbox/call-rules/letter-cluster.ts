import { quoted, withoutValue } from './verdict.ts'

type OptionKind = 'flag' | 'value'
type OptionTable = ReadonlyMap<string, OptionKind>
/** Returns what is wrong with an option's value; undefined if it is fine. */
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
  /** False if a value is never joined to its letters. */
  joinsValues?: boolean
}

/**
 * Reads letters such as those of `-aux` or `aux`. Returns which of them is refused, and how many of the following arguments belong to them.
 */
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
