import type { DeveloperNote } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'

/** The notes beside one row, on one side of it. */
export type NoteStack = Pick<DeveloperNote, 'row' | 'rowKind' | 'side'> & {
  key: string
  /** The turn whose folded work this stack stands for. */
  fold?: string
  notes: DeveloperNote[]
}

/**
 * Groups notes into stacks. A note of folded work is in two stacks, beside its own row and beside the Worked row, of which only one is
 * visible.
 */
export function stacksOf(notes: readonly DeveloperNote[]): NoteStack[] {
  const stacks = new Map<string, NoteStack>()
  const add = (note: DeveloperNote, place: Omit<NoteStack, 'notes'>) => {
    const known = stacks.get(place.key)
    if (known) known.notes.push(note)
    else stacks.set(place.key, { ...place, notes: [note] })
  }
  for (const note of notes) {
    const { foldedIn, row, rowKind, side } = note
    const worked = `worked:${foldedIn}`
    if (foldedIn !== undefined) add(note, { key: `fold:${worked}`, fold: foldedIn, row: worked, rowKind: 'activity', side: 'left' })
    add(note, { key: `${side}:${row}`, row, rowKind, side })
  }
  return Array.from(stacks.values())
}

/** The card that is open, because the pointer is over its line or because the line was clicked. */
export type NoteCardShown = { key: string; stack: string; side: DeveloperNote['side'] } & (
  | { kind: 'note'; note: DeveloperNote }
  | { kind: 'list'; notes: readonly DeveloperNote[] }
)

/** The card that a line opens. */
export function cardFor(line: HTMLElement, stacks: readonly NoteStack[]): NoteCardShown | undefined {
  const key = line.closest<HTMLElement>('[data-dn="stack"]')?.dataset.key
  const stack = stacks.find((each) => each.key === key)
  if (!stack) return undefined
  const { notes, side } = stack
  const place = { side, stack: stack.key }
  const own = notes.find(({ id }) => id === line.dataset.note)
  if (own) return { ...place, key: own.id, kind: 'note', note: own }
  const listed = { ...place, key: `${stack.key}@${line.dataset.countAt ?? 0}` }
  return notes.length === 1 ? { ...listed, kind: 'note', note: notes[0] } : { ...listed, kind: 'list', notes }
}
