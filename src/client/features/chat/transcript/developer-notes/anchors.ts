import type { CSSProperties } from 'react'
import type { DeveloperNote } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import type { NoteStack } from './stacks.ts'

// The browser positions the stacks itself, without measuring in scripts: rows with notes get anchor names, and each edge of a stack is an
// expression of those.

/** From the top of a row to the first line of its stack, in pixels. */
const LINE_OFFSET: Record<DeveloperNote['rowKind'], number> = {
  activity: 6,
  ask: 14,
  bubble: 11,
  error: 14,
  note: 14,
  task: 20,
  text: 9,
}
/** Above the page, where nobody can scroll. */
const OUT_OF_SIGHT = '-9999px'

type RowOfNotes = Pick<NoteStack, 'row' | 'rowKind'>

const anchorName = (of: 'bubble' | 'row', row: string) => `--dn-${of}-${row.replaceAll(/[^\w-]/g, '_')}`

/** Anchor to the bubble first: the row of a person's message may begin with the date. */
const namesOf = ({ row, rowKind }: RowOfNotes) =>
  rowKind === 'bubble' ? [anchorName('bubble', row), anchorName('row', row)] : [anchorName('row', row)]

/** The style sheet that gives anchor names to the rows with notes. */
export function anchorRules(stacks: readonly NoteStack[]): string {
  const rows = new Map(stacks.map(({ row, rowKind }) => [row, rowKind]))
  return Array.from(rows, ([row, rowKind]) => {
    const element = `[data-transcript-row=${JSON.stringify(row)}]`
    // Leave out the rows inside an opened Worked row: they keep their own names.
    const own = `${element}:not(${element} *) { anchor-name: ${anchorName('row', row)} }`
    if (rowKind !== 'bubble') return own
    return `${own}\n${element} [data-slot="user-message-content"] { anchor-name: ${anchorName('bubble', row)} }`
  }).join('\n')
}

/** The top edge of the first of these anchors that exists in the page. */
const topOf = (names: readonly string[], otherwise: string) => names.reduceRight((rest, name) => `anchor(${name} top, ${rest})`, otherwise)

export function stackStyle(stacks: readonly NoteStack[], index: number): CSSProperties {
  const stack = stacks[index]
  const { fold, notes, rowKind, side } = stack
  const names = namesOf(stack)
  const top = `${topOf(names, OUT_OF_SIGHT)} + ${LINE_OFFSET[rowKind]}px`
  if (fold !== undefined) {
    // Once the fold is open, its rows have their own stacks, so move this one far out of view.
    const worked = topOf(names, '0px')
    const inner = topOf(namesOf(notes[0]), worked)
    return { top: `calc(${top} - max(${inner} - ${worked}, ${worked} - ${inner}) * 100000)` }
  }
  // Set a bottom edge only where it is needed, because it is what makes layout slow.
  return { top: `calc(${top})`, ...(notes.length > 1 && { bottom: bottomOf(stacks, index, side) }) }
}

/** A stack may extend to the next one on its side. The last one extends to the end of the column. */
function bottomOf(stacks: readonly NoteStack[], index: number, side: NoteStack['side']): string {
  const next: NoteStack[] = []
  for (let at = index + 1; at < stacks.length && next.length < 2; at++) if (stacks[at].side === side) next.push(stacks[at])
  const offset = next.length ? LINE_OFFSET[next[0].rowKind] : 0
  const bottom = topOf(next.flatMap(namesOf), `calc(anchor(--dn-column bottom) + ${offset}px)`)
  return `calc(${bottom} - ${offset}px)`
}
