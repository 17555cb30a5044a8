/*
 * Checks with a table of names which of them count as copies that a sync service made of a given
 * file.
 */
import { expect, test } from 'vitest'
import { isConflictCopyOf } from './conflict-copies.ts'

// `price.md` doesn't match the long name because the rest begins with `_list_LAPTOP_`, and the
// second part needs a digit.
test.each([
  ['menu.md', 'menu (Ann’s conflicted copy 2026-07-03).md', true],
  ['menu.md', 'menu (conflicted copy 2).md', true],
  ['menu.md', 'menu.sync-conflict-20260703-101500-ABCDEFG.md', true],
  ['price_list.md', 'price_list_LAPTOP_Nov-16-144540-2026_Conflict.md', true],
  ['price.md', 'price_list_LAPTOP_Nov-16-144540-2026_Conflict.md', false],
  ['Makefile', 'Makefile (conflicted copy)', true],
  ['menu.md', 'menu.md', false],
  ['menu.md', 'menu-old.md', false],
  ['menu.md', 'menu 2.md', false],
  ['menu.md', 'menu (copy).md', false],
  ['menu.md', 'menu (conflicted copy).txt', false],
])('of %s, a sync service made %s: %s', (original, name, isCopy) => {
  // The candidate is passed first, although each row starts with the original.
  expect(isConflictCopyOf(name, original)).toBe(isCopy)
})
