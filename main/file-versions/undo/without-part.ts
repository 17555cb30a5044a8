import { diffArrays } from 'diff'
import { decodeToChange } from '../../base/files/encoded-text.ts'

/** `found` and `left`: what a turn found in a file, and what it left there. `now`: what the person has made of that. */
type Contents = { found: Uint8Array; left: Uint8Array; now: Uint8Array }

/**
 * Takes a turn's part out of a text in which the person has written since. Returns undefined if both changed the same lines, or it's no text.
 * With `leavesReplaced`, lines of the turn that the person has replaced are the person's.
 */
export function withoutPart(contents: Contents, { leavesReplaced = false } = {}): Uint8Array | undefined {
  try {
    const { encode, text } = decodeToChange(contents.now)
    const [found, left] = [contents.found, contents.left].map((bytes) => decodeToChange(bytes).text)
    const merged = mergeLines(linesOf(left), linesOf(text), linesOf(found), leavesReplaced)
    return merged && encode(merged.join('\n'))
  } catch {
    // It is in an encoding that can only be read.
    return undefined
  }
}

const linesOf = (text: string) => text.split('\n')

/** Texts that differ more than this have hardly anything left in common. */
const MOST_CHANGED_LINES = 5000

/** Replaces the lines `from` to `to` of the base. */
type Edit = { from: number; to: number; lines: readonly string[] }

/** Makes both sides' changes to the base; undefined if they overlap. */
function mergeLines(
  base: readonly string[],
  ours: readonly string[],
  theirs: readonly string[],
  leavesReplaced: boolean,
): string[] | undefined {
  const [mine, others] = [editsOf(base, ours), editsOf(base, theirs)]
  if (!mine || !others) return undefined
  const isSame = (one: Edit, other: Edit) =>
    one.from === other.from && one.to === other.to && one.lines.join('\n') === other.lines.join('\n')
  const isReplaced = ({ from, to }: Edit) => from < to && mine.some((each) => each.from <= from && to <= each.to)
  const added = others.filter((other) => !mine.some((each) => isSame(each, other)) && !(leavesReplaced && isReplaced(other)))
  const isAtOnce = (one: Edit, other: Edit) => (one.from < other.to && other.from < one.to) || one.from === other.from
  if (added.some((other) => mine.some((each) => isAtOnce(each, other)))) return undefined
  const merged = Array.from(base)
  for (const { from, lines, to } of [...mine, ...added].toSorted((one, other) => other.from - one.from || other.to - one.to))
    merged.splice(from, to - from, ...lines)
  return merged
}

function editsOf(base: readonly string[], changed: readonly string[]): Edit[] | undefined {
  const parts = diffArrays(Array.from(base), Array.from(changed), { maxEditLength: MOST_CHANGED_LINES })
  if (!parts) return undefined
  const edits: Edit[] = []
  let at = 0
  for (const { added, removed, value } of parts) {
    const last = edits.at(-1)
    const edit = last?.to === at ? last : { from: at, to: at, lines: [] }
    if (added || removed) {
      if (edit !== last) edits.push(edit)
      if (added) edit.lines = [...edit.lines, ...value]
    }
    if (!added) at += value.length
    if (removed) edit.to = at
  }
  return edits
}
