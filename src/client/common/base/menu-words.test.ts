/*
 * Checks that `toSentenceCase` lowers the words after the first but keeps a known name, on four
 * samples and on the labels of the shared shortcuts.
 */
import { expect, test } from 'vitest'
import { WINDOW_MENU_SHORTCUTS, WINDOW_SHORTCUTS } from '../../../shared/shortcuts.ts'
import { toSentenceCase } from './menu-words.ts'

test('a window’s menus use consistent capitals, and names keep theirs', () => {
  expect(['Open Link in New Tab', 'Save Image As…', 'About Tesselwick', 'Check for Updates…'].map(toSentenceCase)).toEqual([
    'Open link in new tab',
    'Save image as…',
    'About Tesselwick',
    'Check for updates…',
  ])
  const labels = Object.values({ ...WINDOW_SHORTCUTS, ...WINDOW_MENU_SHORTCUTS }).map(({ label }) => toSentenceCase(label))
  // A label with a kept name after its first word would fail here too.
  expect(labels.filter((label) => /\s\p{Lu}/u.test(label))).toEqual([])
})
