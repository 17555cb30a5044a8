import type { CSSProperties } from 'react'
import type { DeveloperNote } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import type { NoteStack } from './stacks.ts'

// The browser places the stacks: rows with notes get names, and each edge of a stack is an expression over them. No script measures.

/** From a row's top to where the first line of its stack stands, in pixels. */
const LINE_OFFSET: Record<DeveloperNote['rowKind'], number> = {
  activity: 6,
  ask: 14,
  bubble: 11,
  error: 14,
  note: 14,
  task: 20,
  text: 9,
}
/** Above the page, where nobody scrolls to. */
const OUT_OF_SIGHT = '-9999px'

type RowOfNotes = Pick<NoteStack, 'row' | 'rowKind'>

const anchorName = (of: 'bubble' | 'row', row: string) => `--dn-${of}-${row.replaceAll(/[^\w-]/g, '_')}`

/** A person's message has its day above the bubble. */
const namesOf = ({ row, rowKind }: RowOfNotes) =>
  rowKind === 'bubble' ? [anchorName('bubble', row), anchorName('row', row)] : [anchorName('row', row)]

/** The style sheet that names the rows which have notes. */
export function anchorRules(stacks: readonly NoteStack[]): string {
  const rows = new Map(stacks.map(({ row, rowKind }) => [row, rowKind]))
  return Array.from(rows, ([row, rowKind]) => {
    const element = `[data-transcript-row=${JSON.stringify(row)}]`
    // An opened Worked row holds rows of its own, which keep their names.
    const own = `${element}:not(${element} *) { anchor-name: ${anchorName('row', row)} }`
    if (rowKind !== 'bubble') return own
    return `${own}\n${element} [data-slot="user-message-content"] { anchor-name: ${anchorName('bubble', row)} }`
  }).join('\n')
}

/** The top edge of the first of these that is in the page. */
const topOf = (names: readonly string[], otherwise: string) => names.reduceRight((rest, name) => `anchor(${name} top, ${rest})`, otherwise)

export function stackStyle(stacks: readonly NoteStack[], index: number): CSSProperties {
  const stack = stacks[index]
  const { fold, notes, rowKind, side } = stack
  const names = namesOf(stack)
  const top = `${topOf(names, OUT_OF_SIGHT)} + ${LINE_OFFSET[rowKind]}px`
  if (fold !== undefined) {
    // Once the fold is open, its rows are in the page and have stacks of their own: this one goes far up.
    const worked = topOf(names, '0px')
    const inner = topOf(namesOf(notes[0]), worked)
    return { top: `calc(${top} - max(${inner} - ${worked}, ${worked} - ${inner}) * 100000)` }
  }
  // A bottom edge is what costs layout.
  return { top: `calc(${top})`, ...(notes.length > 1 && { bottom: bottomOf(stacks, index, side) }) }
}

/** A stack's room ends where the next one on its side begins, and the last one's with the column. */
function bottomOf(stacks: readonly NoteStack[], index: number, side: NoteStack['side']): string {
  const next: NoteStack[] = []
  for (let at = index + 1; at < stacks.length && next.length < 2; at++) if (stacks[at].side === side) next.push(stacks[at])
  const offset = next.length ? LINE_OFFSET[next[0].rowKind] : 0
  const bottom = topOf(next.flatMap(namesOf), `calc(anchor(--dn-column bottom) + ${offset}px)`)
  return `calc(${bottom} - ${offset}px)`
}
