import { createStore } from 'jotai'
import { expect, test } from 'vitest'
import { findLines, quoteLines } from '../../../../common/comments/comment-lines.ts'
import { findWords, quoteWords } from '../../../../common/comments/find-words.ts'
import { stagedAsksAtom, type StagedComment } from '../../../../common/comments/staged-comments.ts'
import { takeComments } from '../../../chat/comments/taken-comments.ts'
import { findQuote } from './find-quote.ts'
import { pagesLabel } from './locate-in-markup.ts'
import { markdownCell } from './markdown-cell.ts'
import { stepAskMarks, type AskMark, type MarkedEdit, type MarkedText } from './step-comment-marks.ts'

/** Replaces a part of a text, and returns how marks follow that. */
function editOf(before: string, [from, to, words]: readonly [number, number, string], by: MarkedEdit['by'] = 'person') {
  const after = before.slice(0, from) + words + before.slice(to)
  const textOf = (text: string): MarkedText => ({
    quote: (start, end) => quoteWords(text, start, end),
    find: (quoted) => findWords(text, quoted),
  })
  const mapPos = (position: number, assoc: 1 | -1) => {
    if (position < from || (position === from && (from < to || assoc < 0))) return position
    if (position >= to) return position + after.length - before.length
    return assoc < 0 ? from : from + words.length
  }
  return { after, edit: { after: textOf(after), before: textOf(before), by, mapPos } satisfies MarkedEdit }
}

test('a mark keeps its number if its text is deleted, gets it back with Undo, and disappears with its comment', () => {
  const text = 'one teh three'
  const marks = [
    { id: 'a', from: 4, to: 7, n: 1 },
    { id: 'b', from: 8, to: 13, n: 2 },
  ]
  const placesOf = (held: readonly AskMark[]) => held.map(({ from, n, to }) => [n, from, to])
  const corrected = editOf(text, [5, 7, 'he'])
  const kept = stepAskMarks(marks, { edit: corrected.edit })
  expect(placesOf(kept)).toEqual(placesOf(marks))
  const deleted = editOf(corrected.after, [2, 9, ''])
  const gone = stepAskMarks(kept, { edit: deleted.edit })
  expect(placesOf(gone)).toEqual([
    [1, 2, 2],
    [2, 2, 6],
  ])
  const undone = editOf(deleted.after, [2, 2, corrected.after.slice(2, 9)], 'undo')
  const back = stepAskMarks(gone, { edit: undone.edit })
  expect([undone.after, placesOf(back)]).toEqual([corrected.after, placesOf(marks)])
  expect(placesOf(stepAskMarks(back, { numbers: [['b', 1]] }))).toEqual([[1, 8, 13]])
})

const ENTRIES = '[a]\nenabled: no\n\n[b]\nenabled: no\n'
test.each([
  ['another entry is added above', `[new]\nenabled: no\n\n${ENTRIES}`, 8],
  ['the line is only changed elsewhere', ENTRIES.replace('no', 'yes'), 5],
  ['its entry is gone, and another has the same line', '[a]\nenabled: no\n', undefined],
  ['there are two such entries', ENTRIES + ENTRIES, undefined],
])('a comment on a line of a closed file names the right line if %s', (_, file, line) => {
  expect(findLines(file, quoteLines(ENTRIES.replaceAll('\n', '\r\n'), { first: 5, last: 5 }))).toBe(line)
})

test('words that nothing sets apart are only found in the same text', () => {
  const text = 'same\n'.repeat(200)
  const quoted = quoteWords(text, 500, 504)
  expect([findWords(text, quoted), findWords(`same\n${text}`, quoted)]).toEqual([{ from: 500, to: 504 }, undefined])
})

test.each([
  ['x|y\r\nz', String.raw`x\|y<br>z`],
  [String.raw`x\|y`, String.raw`x\\\|y`],
  [String.raw`C:\new`, String.raw`C:\new`],
])('%j is one cell of a Markdown table', (text, cell) => expect(markdownCell(text)).toBe(cell))

test('a place is named from its first page on, and text is found again at the closest match', () => {
  expect([pagesLabel('page', 3), pagesLabel('slide', 2, 1)]).toEqual(['page 3', 'slides 1-2'])
  expect(findQuote('one two one', 'one', 9)).toEqual({ from: 8, to: 11 })
  expect(findQuote('one two', 'three', 0)).toBeUndefined()
})

test('comments are sent with one message only, and come back if it could not be sent', async () => {
  const store = createStore()
  const destination = { kind: 'draft', draftId: 'd' } as const
  const ask: StagedComment = {
    id: 'a',
    createdAt: 1,
    path: '/home/ann/tour.ts',
    target: 'line 2',
    instruction: '  ',
    excerpt: '',
    destination,
  }
  store.set(stagedAsksAtom, [ask])
  const sent = { file: { name: 'tour.ts', path: '/home/ann/tour.ts' }, target: 'line 2', instruction: '' }
  const first = takeComments(destination, store, async (current) => current().map((each) => ({ ...each, hasChanged: true })))
  expect([first?.part, await first?.partNow]).toEqual([[sent], [{ ...sent, hasChanged: true }]])
  expect(takeComments(destination, store)).toBeUndefined()
  first?.giveBack()
  takeComments(destination, store)?.done()
  expect([store.get(stagedAsksAtom), takeComments(destination, store)]).toEqual([[], undefined])
})
