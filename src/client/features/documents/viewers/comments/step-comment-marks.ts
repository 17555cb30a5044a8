import type { CommentPlace } from '../../../../common/comments/comment-revealers.ts'

/** Where an ask is in an editor's document, with its number in the file. */
export type AskMark = { id: string; from: number; to: number; n: number }

/** Maps a position through edits. `assoc` says on which side of an insertion the position stays. */
type Mapping = { mapPos: (position: number, assoc: 1 | -1) => number }

export type CommentNumbers = readonly (readonly [id: string, n: number])[]

export type CommentMarksChange<Mark> = { map?: Mapping; add?: Mark; numbers?: CommentNumbers }

/** Returns an editor's marks after a change. */
export function stepAskMarks<Mark extends AskMark>(
  marks: readonly Mark[],
  { add, map, numbers }: CommentMarksChange<Mark>,
): readonly Mark[] {
  let next = marks
  if (map)
    next = next.map((mark) => {
      const from = map.mapPos(mark.from, 1)
      // A mark shrinks to a point when all its words are deleted.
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
export type CommentMarkHost = {
  /** Adds a mark, replacing any earlier one of the same ask, but only if the text there still matches the quote. */
  addAskMark: (id: string, from: number, to: number, quote: string) => void
  askMarks: () => readonly Pick<AskMark, 'from' | 'id' | 'to'>[]
  /** Numbers the marks, and removes those whose ask has no number. */
  setAskNumbers: (numbers: CommentNumbers) => void
  /** Selects the mark's words and scrolls them into view. */
  revealAskMark: (id: string) => void
  /** Like `revealAskMark`, for a place without a mark, such as that of an ask already sent. */
  revealAskPlace?: (place: Pick<CommentPlace, 'excerpt' | 'target'>) => void
  /** Calls `hear` when marks have moved. */
  hearAskMarks?: (hear: () => void) => () => void
}
