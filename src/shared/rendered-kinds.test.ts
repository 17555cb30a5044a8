/*
 * Checks that a path's extension alone picks its viewer, whatever its case, and that the kinds
 * don't overlap.
 */
import { expect, test } from 'vitest'
import { RENDERED_EXTENSIONS, renderedKindOf } from './rendered-kinds.ts'

test.each([
  ['/notes/list.txt', 'text'],
  ['C:\\sites\\Index.HTML', 'page'],
  ['logo.svg', 'picture'],
  ['guide.mdx', 'markdown'],
  ['build.zsh', 'code'],
  ['costs.tsv', 'table'],
  ['film.mp4', undefined],
  ['/site.html/README', undefined],
])('%s is drawn as %s', (path, kind) => {
  expect(renderedKindOf(path)).toBe(kind)
})

// The set keeps a shared extension once, so a duplicate would make it smaller than the sum.
test('no extension has two viewers', () => expect(RENDERED_EXTENSIONS.size).toBe(2 + 1 + 5 + 33 + 2 + 2))
