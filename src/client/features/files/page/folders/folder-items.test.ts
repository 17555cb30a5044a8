/*
 * Checks which rows survive a change to a folder, and which expanded folders are dropped when a
 * parent stops listing them. Both tests use made-up listings and need no disk.
 */
import { expect, test } from 'vitest'
import { applyFolderPatch, type ComputerEntry, type FolderListing } from '../../../../../shared/computer-folder-patch.ts'
import { createFolderItems, withoutDeletedFolders } from './folder-items.ts'

/**
 * The fraction in `modifiedAt` is cut off by `Date`, so 1.5 is shown as 1 ms after the epoch.
 */
const file = (name: string, size = 1): ComputerEntry => ({ kind: 'file', name, path: `/d/${name}`, createdAt: 0, modifiedAt: 1.5, size })
const head = { kind: 'listing', path: '/d', display: '/d', total: 3, truncated: false } as const

test('if a folder changes, only changed rows are created again, and only drawn rows get addresses', () => {
  let previews = 0
  const previewOf = ({ path }: ComputerEntry) => ({ url: `at:${path}:${++previews}` })
  const itemsOf = createFolderItems({ glyphOf: () => undefined, previewOf })
  const folder: FolderListing = { ...head, entries: [file('a'), file('b'), file('c'), file('e')] }
  const [a, b, c, e] = itemsOf([{ prefix: 'D/', folder }])
  const next = applyFolderPatch(folder, { kind: 'patch', head, removed: ['/d/a'], upserts: [file('c', 2), file('d')] })
  const after = itemsOf([{ prefix: 'D/', folder: next }])
  expect(after.map(({ path, size }) => `${path} ${size}`)).toEqual(['D/b 1', 'D/c 2', 'D/d 1', 'D/e 1'])
  // `indexOf` compares identity: `b` and `e` are the same objects as before, while `c` has a new
  // size and so a new row.
  expect([after.indexOf(a), after.indexOf(b), after.indexOf(c), after.indexOf(e)]).toEqual([-1, 0, -1, 3])
  // The count is read before the first `url`, hence 0. The second read reuses the first preview,
  // so the number stays 1.
  expect([previews, b.url, b.url, b.updatedAt]).toEqual([0, 'at:/d/b:1', 'at:/d/b:1', '1970-01-01T00:00:00.001Z'])
})

test('an expanded folder disappears once its parent no longer lists it', () => {
  const folder = (name: string): ComputerEntry => ({ kind: 'folder', name, path: `/${name}`, createdAt: 0, modifiedAt: 0 })
  const holding = (...names: string[]): FolderListing => ({ ...head, entries: names.map(folder) })
  const home = [
    { prefix: '', folder: holding('Desk') },
    { prefix: 'Desk/', folder: holding('In') },
    { prefix: 'Desk/In/', folder: holding() },
    { prefix: 'Tour/', folder: holding('Letters') },
    { prefix: 'Tour/Letters/', folder: holding() },
  ]
  const left = (current: string) => withoutDeletedFolders(home, current).map(({ prefix }) => prefix)
  // The top folder doesn't list `Tour`, so `Tour/` goes, and `Tour/Letters/` with it although its
  // own parent lists it.
  expect(left('')).toEqual(['', 'Desk/', 'Desk/In/'])
  expect(left('Tour/')).toHaveLength(home.length)
})
