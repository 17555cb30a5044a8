import type { AskPlace } from '../../window/asks/ask-revealers.ts'

/** Where an ask stands in an editor's document, with the number it wears in its file. */
export type AskMark = { id: string; from: number; to: number; n: number }

/** A position mapping through edits; `assoc` says to which side of an insertion a position keeps. */
type Mapping = { mapPos: (position: number, assoc: 1 | -1) => number }

export type AskNumbers = readonly (readonly [id: string, n: number])[]

export type AskMarksChange<Mark> = { map?: Mapping; add?: Mark; numbers?: AskNumbers }

/** An editor's marks after a change. */
export function stepAskMarks<Mark extends AskMark>(marks: readonly Mark[], { add, map, numbers }: AskMarksChange<Mark>): readonly Mark[] {
  let next = marks
  if (map)
    next = next.map((mark) => {
      const from = map.mapPos(mark.from, 1)
      // A mark whose words are all gone shrinks to a point.
      const to = Math.max(from, map.mapPos(mark.to, -1))
      return from === mark.from && to === mark.to ? mark : { ...mark, from, to }
    })
  if (add) next = [...next.filter(({ id }) => id !== add.id), add]
  if (numbers) {
    const ofAsk = new Map(numbers)
    next = next.flatMap((mark) => {
      const n = ofAsk.get(mark.id)
      return n === undefined ? [] : [n === mark.n ? mark : { ...mark, n }]
    })
  }
  return next
}

/** What `useAskMarks` drives in a live editor. */
export type AskMarkHost = {
  /** Puts a mark in, in place of any of the same ask, only where the words still read as the quote. */
  addAskMark: (id: string, from: number, to: number, quote: string) => void
  askMarks: () => readonly Pick<AskMark, 'from' | 'id' | 'to'>[]
  /** A mark whose ask has no number goes. */
  setAskNumbers: (numbers: AskNumbers) => void
  /** Selects the mark's words and scrolls them into view. */
  revealAskMark: (id: string) => void
  /** The same for a place that has no mark, such as one that was sent. */
  revealAskPlace?: (place: Pick<AskPlace, 'excerpt' | 'target'>) => void
  /** Hears when marks have moved. */
  hearAskMarks?: (hear: () => void) => () => void
}
