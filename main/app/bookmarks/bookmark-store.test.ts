/*
 * Checks a bookmark store on top of a synced store, with real files in a temporary folder. Local
 * batches go in through `apply`, while another device's changes are written as operations under a
 * new device id and picked up by `look`. The tests compare the snapshots passed to `onChange` with
 * the titles that the store holds at the end, and cover the import of an older file format.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { applySyncedOps } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import { openSyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { expect, onTestFinished, test } from 'vitest'
import type { BookmarksSnapshot } from '../../../src/shared/bookmarks.ts'
import { createBookmarkStore, keyOf } from './bookmark-store.ts'
import { importBookmarksFile } from './import-bookmarks-file.ts'

const bookmark = (id: string, order = 0, title = id) => ({ id, order, title, url: `https://${id}.test` })

async function open() {
  const folder = mkdtempSync(path.join(tmpdir(), 'bookmarks-'))
  const place = { device: newDeviceId(), devicesDir: path.join(folder, 'devices'), domain: 'bookmarks' }
  // Without watching, changes written by another device come in when a test calls `look`, so the
  // number of reports is predictable.
  const synced = await openSyncedStore({ ...place, watch: false })
  const told: BookmarksSnapshot[] = []
  const store = createBookmarkStore({ store: synced, onChange: (snapshot) => told.push(snapshot) })
  onTestFinished(() => synced.close())
  return { folder, place, synced, store, told, titles: () => store.snapshot().bookmarks.map(({ title }) => title) }
}

test('a batch is reported once with its confirmation, even if it changes nothing or cannot be saved', async () => {
  const { place, store, told, titles } = await open()
  await store.apply({ client: 'w', seq: 1, ops: [{ type: 'add', bookmark: bookmark('a') }] })
  // The id is already there, so this batch changes nothing and the title stays "a", but its
  // sequence number is still confirmed.
  await store.apply({ client: 'w', seq: 2, ops: [{ type: 'add', bookmark: bookmark('a', 0, 'again') }] })
  const file = path.join(place.devicesDir, place.device, 'bookmarks.jsonl')
  rmSync(file)
  // A folder in place of the device's file makes the next write fail. The batch is confirmed all
  // the same, and the bookmark that it removed is still listed.
  mkdirSync(file)
  await expect(store.apply({ client: 'w', seq: 3, ops: [{ type: 'remove', id: 'a' }] })).rejects.toThrow('bookmarks.jsonl')
  expect(told.map(({ acks }) => acks)).toEqual([{ w: 1 }, { w: 2 }, { w: 3 }])
  expect(titles()).toEqual(['a'])
})

test('another device’s changes are included, and invalid bookmarks are left out', async () => {
  const { place, synced, told, titles } = await open()
  const ops = [
    { t: 'set', key: keyOf('b'), value: { order: 1, title: 'b', url: 'u' } },
    { t: 'set', key: keyOf('c'), value: { order: 'first' } },
  ] as const
  applySyncedOps({ ...place, device: newDeviceId(), ops })
  await synced.look()
  expect([titles(), told.length]).toEqual([['b'], 1])
})

test('an earlier build’s file is imported with its last change, and kept if parts of it cannot be read', async () => {
  const { folder, place, synced, titles } = await open()
  const file = path.join(folder, 'bookmarks.json')
  const put = (items: unknown) => {
    writeFileSync(file, JSON.stringify({ 'bookmarks.v1': items }))
    // The file's time is 1000 seconds after the epoch, far older than the synced change to "a", so
    // that title and its order 5 win over the imported ones.
    utimesSync(file, 1000, 1000)
  }
  applySyncedOps({ ...place, device: newDeviceId(), ops: [{ t: 'set', key: keyOf('a'), value: { order: 5, title: 'newer', url: 'u' } }] })
  await synced.look()
  put([bookmark('a'), { id: 5 }, bookmark('b')])
  // Both readable entries count, even "a", whose imported value loses. The entry with a numeric id
  // makes the file stay under another name.
  expect(await importBookmarksFile(file, synced)).toBe(2)
  expect(titles()).toEqual(['b', 'newer'])
  expect(readdirSync(folder).filter((name) => name.startsWith('bookmarks.json'))).toEqual([
    expect.stringMatching(/^bookmarks\.json\.unreadable-\d+$/),
  ])
  put([])
  // An empty list is an import of 0 bookmarks, whereas `undefined` means that nothing was
  // imported.
  expect(await importBookmarksFile(file, synced)).toBe(0)
  expect(await importBookmarksFile(file, synced)).toBeUndefined()
  for (const text of ['{', '[]', '{}', '{"bookmarks.v1":{}}']) {
    writeFileSync(file, text)
    expect(await importBookmarksFile(file, synced)).toBeUndefined()
    expect(readdirSync(folder)).toContain('bookmarks.json')
  }
})
