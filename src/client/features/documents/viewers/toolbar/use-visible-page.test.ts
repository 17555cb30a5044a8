/*
 * Checks which page counts as being read when the view's top edge is at 100. Pages are given by
 * zero-based index, and the expected numbers count from 1.
 */
import { expect, test } from 'vitest'
import { pickVisiblePage } from './use-visible-page.ts'

const pages = (...bottoms: [index: number, bottom: number][]) => bottoms.map(([index, bottom]) => ({ bottom, index }))

// A bottom at 101 is still in view, but one at exactly 100 is not.
test.each([
  ['the page at the top edge is read', pages([1, 900], [0, 101]), 1],
  ['one that has just gone is not', pages([0, 100], [1, 900]), 2],
  ['the last stays when all have gone', pages([0, -900], [1, -100], [2, 90]), 3],
  ['only those near the view are there', pages([44, 50], [45, 800]), 46],
  ['a document without pages begins', [], 1],
])('%s', (_name, drawn, page) => {
  expect(pickVisiblePage({ pages: drawn, viewportTop: 100 })).toBe(page)
})
