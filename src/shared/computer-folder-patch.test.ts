import { expect, test } from 'vitest'
import {
  applyFolderPatch,
  diffFolder,
  shareEntries,
  type ComputerEntry,
  type FolderListing,
  type ListedFolder,
} from './computer-folder-patch.ts'

const file = (name: string, size = 1): ComputerEntry => ({
  kind: 'file',
  name,
  path: `/home/ann/${name}`,
  createdAt: 1.5,
  modifiedAt: 2.25,
  size,
  mimeType: 'text/plain',
})
const folder = (...entries: ComputerEntry[]): ListedFolder => ({
  kind: 'listing',
  path: '/home/ann',
  display: '~',
  entries,
  total: entries.length,
  truncated: false,
})
const refused: FolderListing = { kind: 'refused', path: '/home/ann', display: '~', reason: 'account' }

test('a window’s copy follows the folder by small changes', () => {
  const first = folder(file('a'), file('b2'), file('b10'))
  const next = folder(file('a', 2), file('b3'), file('b10'))
  const patch = diffFolder(first, next)
  expect(patch).toMatchObject({ kind: 'patch', removed: ['/home/ann/b2'], upserts: [file('a', 2), file('b3')] })
  expect(applyFolderPatch(first, patch!)).toEqual(next)
  // The patch also applies to another reading of the same folder.
  expect(applyFolderPatch(folder(file('b3', 9)), patch!)).toMatchObject({ entries: [file('a', 2), file('b3')] })
  expect(diffFolder(first, structuredClone(first))).toBeUndefined()
})

test('a change in only the header is sent, and removed fields disappear', () => {
  const locked = { ...folder(file('a')), appFoldersLocked: true as const }
  const patch = diffFolder(locked, folder(file('a')))
  expect(patch).toMatchObject({ removed: [], upserts: [] })
  expect(applyFolderPatch(locked, patch!)).toEqual(folder(file('a')))
})

test('a refusal appears and disappears as a whole', () => {
  expect(diffFolder(folder(), refused)).toEqual({ kind: 'snapshot', folder: refused })
  expect(diffFolder(refused, structuredClone(refused))).toBeUndefined()
  const patch = diffFolder(folder(), folder(file('a')))!
  expect([applyFolderPatch(refused, patch), applyFolderPatch(undefined, patch)]).toEqual([undefined, undefined])
})

test('whatever is added, removed and changed, the copy matches the folder, and keeps unchanged entries', () => {
  let seed = 7
  const below = (count: number) => (seed = (seed * 16_807) % 2_147_483_647) % count
  const some = () => folder(...Array.from({ length: 30 }, (_, index) => file(`f${index}`, below(3))).filter(() => below(3) > 0))
  let copy: FolderListing = some()
  for (let round = 0; round < 200; round++) {
    const next = some()
    const shared = shareEntries(copy, next)
    expect(shared).toEqual(next)
    const before = new Map((copy as ListedFolder).entries.map((entry) => [JSON.stringify(entry), entry]))
    const anew = (shared as ListedFolder).entries.filter((entry) => (before.get(JSON.stringify(entry)) ?? entry) !== entry)
    expect(anew).toEqual([])
    copy = shared
  }
  expect(shareEntries(copy, structuredClone(copy))).toBe(copy)
})
