import { createStore } from 'jotai'
import { expect, test } from 'vitest'
import { stagedAsksAtom, type StagedComment } from '../../../../common/comments/staged-comments.ts'
import { takeComments } from '../../../chat/comments/taken-comments.ts'
import { findQuote } from './find-quote.ts'
import { pagesLabel } from './locate-in-markup.ts'
import { markdownCell } from './markdown-cell.ts'
import { stepAskMarks } from './step-comment-marks.ts'

test('a mark keeps its number if its text is deleted, and disappears with its comment', () => {
  const marks = [
    { id: 'a', from: 2, to: 6, n: 1 },
    { id: 'b', from: 8, to: 9, n: 2 },
  ]
  // The text from 1 to 7 is now one character long.
  const map = { mapPos: (position: number, assoc: 1 | -1) => (position >= 7 ? position - 5 : assoc > 0 ? 2 : 1) }
  const moved = stepAskMarks(marks, { map })
  expect(moved).toEqual([
    { id: 'a', from: 2, to: 2, n: 1 },
    { id: 'b', from: 3, to: 4, n: 2 },
  ])
  expect(stepAskMarks(moved, { numbers: [['b', 1]] })).toEqual([{ id: 'b', from: 3, to: 4, n: 1 }])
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

test('comments are sent with one message only, and come back if it could not be sent', () => {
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
  const first = takeComments(destination, store)
  expect(first?.part).toEqual([{ file: { name: 'tour.ts', path: '/home/ann/tour.ts' }, target: 'line 2', instruction: '' }])
  expect(takeComments(destination, store)).toBeUndefined()
  first?.giveBack()
  takeComments(destination, store)?.done()
  expect([store.get(stagedAsksAtom), takeComments(destination, store)]).toEqual([[], undefined])
})
