/*
 * Checks the lists and small functions on which the debug screens rest, without a browser. It
 * covers finding a page by its address, the word search, the choice of a tab, and writing and
 * reading an address. Some tests run over the real list of pages, so a mistake in a new entry
 * shows up here.
 */
import { expect, test } from 'vitest'
import { debugHref, readDebugSearch } from './debug-address.ts'
import { debugTabOf } from './debug-state.tsx'
import { matchesWords } from './matches-words.ts'
import { debugPageTitle } from '../../common/screen-names/page-labels.ts'
import { DEBUG_SCREENS } from './page-screens.tsx'
import { debugPageAt, debugPages, getDebugPage } from './pages.ts'

test('a page is found by its address, with or without a slash at the end, and names its tabs', () => {
  const [page] = debugPages
  expect([page.to, `${page.to}/`].map(debugPageAt)).toEqual([page, page])
  expect(['/debug', '/debug/', '/debug/nowhere'].map(debugPageAt)).toEqual([undefined, undefined, undefined])
  expect([`${page.to}/`, '/debug', '/debug/nowhere'].map(debugPageTitle)).toEqual([page.label, 'Debug pages', 'Debug pages'])
  expect(() => getDebugPage('nowhere')).toThrow('Unknown debug page: nowhere')
})

test('every listed page can be drawn, and its states and tabs have different names', () => {
  // Sorted, since only the contents must agree. A listed page without a screen fails, and so does
  // a screen that is not listed.
  expect(debugPages.map(({ to }) => to).toSorted()).toEqual(Object.keys(DEBUG_SCREENS).toSorted())
  expect(new Set(debugPages.map(({ id }) => id)).size).toBe(debugPages.length)
  for (const { states = [], tabs = [] } of debugPages) {
    expect(new Set(states.map(({ id }) => id)).size).toBe(states.length)
    const known = tabs.map(({ id }) => id)
    // Collects each tab that a state names but its page lacks. A state without a tab adds nothing.
    expect(states.flatMap(({ tab }) => (tab && !known.includes(tab) ? tab : []))).toEqual([])
  }
})

test.each([
  ['', 'Several questions', 1],
  ['note pick', 'Picked a choice, with a note', 1],
  ['  ANS ', 'Several answered', 1],
  ['ans', 'Several questions', 0],
])('the search "%s" finds "%s": %i', (words, value, found) => {
  // Spaces around "ANS" leave empty words after the split, which every text includes, so they
  // exclude nothing.
  expect(matchesWords(value, words)).toBe(found)
})

test('a page shows the requested tab, or else that of the state, or else its first', () => {
  const page = { tabs: [{ id: 'one', label: '' }, { id: 'two', label: '' }], states: [{ id: 'late', label: '', tab: 'two' }] } // prettier-ignore
  const tabs = [{ tab: 'one', state: 'late' }, { tab: 'gone', state: 'late' }, { state: 'gone' }, {}].map((search) =>
    debugTabOf(page, search),
  )
  expect(tabs).toEqual(['one', 'two', 'one', 'one'])
  expect(debugTabOf({}, { tab: 'one' })).toBe('')
})

test('an address says which state to show', () => {
  const search = { alone: true, state: 'a b', tab: 'two' }
  // Without the path, only the query is left to read. The space in "a b" has to survive both ways.
  expect(readDebugSearch(debugHref('/debug/x', search).replace('/debug/x', ''))).toEqual(search)
  expect(debugHref('/debug/x')).toBe('/debug/x')
})
