import type { Lines } from '../../../../common/comments/comment-lines.ts'
import type { CommentPlace } from '../../../../common/comments/comment-revealers.ts'
import type { QuotedWords } from '../../../../common/comments/quoted-words.ts'

/** Where an ask is in an editor's document, with its number in the file. */
export type AskMark = {
  id: string
  from: number
  to: number
  n: number
  /** The mark's words before each change that cut some of them off, the latest last. Undo restores them. */
  cut?: readonly QuotedWords[]
}

/** The text of a document. Positions are those of the editor. */
export type MarkedText = {
  quote: (from: number, to: number) => QuotedWords
  find: (words: QuotedWords) => { from: number; to: number } | undefined
}

/** A change of the document's text. */
export type MarkedEdit = {
  /** Maps a position through the edit. `assoc` says on which side of an insertion the position stays. */
  mapPos: (position: number, assoc: 1 | -1) => number
  before: MarkedText
  after: MarkedText
  by: 'person' | 'undo' | 'others'
}

export type CommentNumbers = readonly (readonly [id: string, n: number])[]

export type CommentMarksChange = { edit?: MarkedEdit; add?: AskMark; numbers?: CommentNumbers }

/** Returns an editor's marks after a change. */
export function stepAskMarks(marks: readonly AskMark[], { add, edit, numbers }: CommentMarksChange): readonly AskMark[] {
  let next = marks
  if (edit) next = next.map((mark) => followEdit(mark, edit))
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

const MAX_CUTS = 50

function followEdit(mark: AskMark, { after, before, by, mapPos }: MarkedEdit): AskMark {
  const { cut = [] } = mark
  const last = by === 'undo' ? cut.at(-1) : undefined
  const restored = last && after.find(last)
  if (restored) return { ...mark, ...restored, cut: cut.slice(0, -1) }

  const from = mapPos(mark.from, 1)
  // A mark shrinks to a point when all its words are deleted.
  const to = Math.max(from, mapPos(mark.to, -1))
  if (to - from >= mark.to - mark.from) return from === mark.from && to === mark.to ? mark : { ...mark, from, to }
  const words = before.quote(mark.from, mark.to)
  // When another writer removes text in one place, the same text may have appeared in another.
  const moved = by === 'others' && from === to ? after.find(words) : undefined
  return { ...mark, from, to, ...moved, cut: [...cut, words].slice(-MAX_CUTS) }
}

/** What `useAskMarks` drives in a live editor. */
export type CommentMarkHost = {
  /** Adds a mark, replacing any earlier one of the same ask. */
  addAskMark: (id: string, from: number, to: number) => void
  askMarks: () => readonly Pick<AskMark, 'from' | 'id' | 'to'>[]
  markedText: () => MarkedText
  /** The lines of the file that a range comes from, and the file's text. Undefined for text that hasn't been saved. */
  linesInFile: (from: number, to: number) => { file: string; lines: Lines } | undefined
  /** Saves the document. */
  flush: () => Promise<void>
  /** Numbers the marks, and removes those whose ask has no number. */
  setAskNumbers: (numbers: CommentNumbers) => void
  /** Selects the mark's words and scrolls them into view. */
  revealAskMark: (id: string) => void
  /** Like `revealAskMark`, for a place without a mark, such as that of an ask already sent. */
  revealAskPlace?: (place: Pick<CommentPlace, 'excerpt' | 'target'>) => void
  /** Calls `hear` when marks or their words may have changed. */
  hearAskMarks: (hear: () => void) => () => void
}
