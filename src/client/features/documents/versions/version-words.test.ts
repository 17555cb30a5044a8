/*
 * Checks the line shown for each kind of version, and which paths count as stored copies.
 */
import { isInVersionsFolder } from '@tesselwick/shared/versions-folder.ts'
import { expect, test } from 'vitest'
import { lineOf } from './version-words.ts'

// The first row has a label too, which proves that `away` wins over the kind.
test.each([
  ['Kept on your other computer', { away: true, kind: 'reply', label: 'Leave on Tuesday' }],
  ['Before you restored a version', { kind: 'before-restore' }],
  ['Before this chat changed it', { kind: 'original' }],
  ['You restored v3', { from: 3, kind: 'restored' }],
  ['You restored a version', { kind: 'restored' }],
  ['Leave on Tuesday', { kind: 'reply', label: 'Leave on Tuesday' }],
] as const)('a version says "%s"', (line, version) => {
  expect(lineOf({ away: false, label: '', ...version })).toBe(line)
})

// Both kinds of path separator count, but the versions folder itself doesn't.
test.each([
  [true, '/home/maren/.tesselwick/work/chat/.versions/moon.svg/v3.svg'],
  [true, String.raw`C:\Users\Maren\.versions\moon.svg\v3.svg`],
  [false, '/home/maren/.versions'],
  [false, '/home/maren/moon.svg'],
])('only stored copies are searched for as versions: %s for %s', (isCopy, path) => {
  expect(isInVersionsFolder(path)).toBe(isCopy)
})
