/*
 * Checks the matching of equal entries, the pairing of the rest, and how both texts and long lists
 * are split at unique entries.
 */
import { expect, it } from 'vitest'
import { lcsMatch, pairUnmatched } from './lcs.ts'
import { diffHunks } from './source-groups.ts'

it('matches equal entries at the first opportunity', () => {
  expect(lcsMatch(['x', 'y', 'x'], ['x', 'x'])).toEqual([0, -1, 1])
  // "a" stays unmatched because its match would cross those of "b" and "d".
  expect(lcsMatch(['a', 'b', 'c', 'd'], ['b', 'x', 'd', 'a'])).toEqual([-1, 0, -1, 2])
})

it('matches what two long lists have in common without comparing all pairs', () => {
  // About 2.5 billion pairs are far above the table's limit.
  const list = Array.from({ length: 50_000 }, (_, i) => `${i}`)
  const other = list.flatMap((entry, i) => (i % 3 ? [entry] : [`new ${i}`]))
  expect(lcsMatch(list, other)).toEqual(list.map((_, i) => (i % 3 ? i : -1)))
})

it('matches an edited item to the one in the same place', () => {
  // The last entry gets no pair, as index 3 was the last one on disk.
  expect([...pairUnmatched([0, -1, 2, -1, -1], 4)]).toEqual([
    [1, 1],
    [3, 3],
  ])
})

it('separates two distant edits by a unique paragraph between them', () => {
  const edited = (text: string) => `first ${text} last`
  const unlike = Array.from({ length: 2000 }, (_, i) => `Paragraph number ${i} of this text.`).join('\n\n')
  const alike = 'The same paragraph again.\n\n'.repeat(2000)
  expect(diffHunks(`one ${unlike} two`, edited(unlike))).toHaveLength(2)
  expect(diffHunks(`one ${alike} two`, edited(alike))).toHaveLength(1)
})
