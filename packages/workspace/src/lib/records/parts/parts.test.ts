/*
 * Checks the two conversions a part goes through around saving: binary data in tool outputs moves
 * to blob files and back, and workspace paths become relative and absolute again. The blob tests
 * use a real folder, or save and load functions that reject, to show that nothing was called.
 * `mapObjects`, on which the blob conversion rests, is also tested directly for its order of
 * visits and for returning the value it was given.
 */
import { readdirSync, rmSync, truncateSync } from 'node:fs'
import { expect, test } from 'vitest'
import { StoreId } from '../../ids/store-id.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { minute, newFolder } from '../chat-records.fixture.ts'
import { BLOB_NAMES, blobPath, blobsDir, readBlob, writeBlob } from '../format/blobs.ts'
import { mapObjects } from './part-blobs.ts'
import { partFromRecord, partToRecord, UNKNOWN_MEDIA_TYPE } from './part-blobs.ts'
import { partOnThisComputer, portablePart } from './part-paths.ts'

const metadata = {
  id: StoreId.newPartId(),
  createdAt: minute(1),
  messageId: StoreId.newMessageId(),
  sessionId: StoreId.newSessionId(),
}
const call = (output: unknown) => ({ type: 'tool-bash', toolCallId: 'a', state: 'output-available', output, metadata }) as const
const base64 = (text: string) => Buffer.from(text).toString('base64')

test('each piece of binary data in an output is stored as a separate file, and comes back', async () => {
  const folder = newFolder()
  const image = { base64Data: base64('image'), mimeType: 'image/png' }
  // The image appears twice as separate objects with equal bytes. Both lead to the same blob, so
  // the three pieces of data leave only two files.
  const part = call({ items: [image, { ...image }, { deep: { base64Data: base64('else') } }, 'text'] })
  const stored = await partToRecord(part, (bytes) => writeBlob(folder, bytes))
  // `bytes` is the decoded length, 5 for the word `image`, not the length of the base64 text. The
  // empty objects match whatever the other two items have become.
  expect(stored).toMatchObject({ output: { items: [{ mimeType: 'image/png', mediaType: 'image/png', bytes: 5 }, {}, {}, 'text'] } })
  // The nested object has no `mimeType`, so its bytes are saved with the fallback type.
  expect(JSON.stringify(stored)).toContain(UNKNOWN_MEDIA_TYPE)
  expect(JSON.stringify(stored)).not.toContain('base64Data')
  const names = new Set(JSON.stringify(stored).match(BLOB_NAMES))
  expect(readdirSync(blobsDir(folder)).toSorted()).toEqual(Array.from(names).toSorted())
  expect(names.size).toBe(2)
  // The fields added for saving must be gone again, while `mimeType` was there from the start and
  // has to survive.
  expect(await partFromRecord(stored, (name) => readBlob(folder, name))).toEqual(part)

  // The set keeps the order in which the names appear, so this is the image's blob.
  const [first] = names
  truncateSync(blobPath(folder, first), 2)
  await expect(readBlob(folder, first)).rejects.toThrow(first)
  rmSync(blobPath(folder, first))
  // One missing blob rejects the whole part. It isn't returned with the data left out.
  await expect(partFromRecord(stored, (name) => readBlob(folder, name))).rejects.toMatchObject({ code: 'ENOENT' })
  expect(() => blobPath(folder, '../settings.json')).toThrow("no blob's name")
})

// In the first case, the line feed is lost when the bytes are encoded again, so the text couldn't
// be restored exactly. In the next two, a field already has a name that the reference needs. The
// last has no binary data, but has values such as null and undefined that the walk has to get
// past.
test.each([
  [{ base64Data: `${base64('ab')}\n` }],
  [{ base64Data: base64('ab'), blob: 'a' }],
  [{ base64Data: base64('ab'), bytes: 2 }],
  [{ stdout: 'words', list: [1, null, { a: undefined }] }],
])('the output %j is stored unchanged', async (output) => {
  const part = call(output)
  // `toBe` asks for the very same part, not an equal copy. The save function rejects, so a single
  // call to it would fail the test.
  expect(await partToRecord(part, () => Promise.reject(new Error('saved')))).toBe(part)
  expect(await partFromRecord(part, () => Promise.reject(new Error('loaded')))).toBe(part)
})

test('every object is visited after its fields, and lists are never visited', async () => {
  const seen: unknown[] = []
  // The date isn't a plain object, so it is passed on without a visit, and its contents are never
  // walked.
  const value = { a: [{ b: 1 }], at: new Date(0) }
  expect(await mapObjects(value, (object) => (seen.push(object), object))).toBe(value)
  expect(seen).toEqual([{ b: 1 }, value])
  // Here each change answers with a promise. The outer object's change must wait for the inner
  // one, or it would copy a list that still holds a promise.
  expect(await mapObjects(value, (object) => Promise.resolve({ ...object, c: 2 }))).toEqual({ a: [{ b: 1, c: 2 }], at: new Date(0), c: 2 })
})

const data = (type: string, value: unknown) => ({ type: `data-${type}`, data: value, metadata }) as SessionMessagePart
const file = (path: string, mount?: string) => ({ path, ...(mount && { mount }) })
// Each row builds its data from a prefix, `at`, which marks the paths that must be converted.
// Absolute paths written out in full must stay the same in all three versions, either because
// their field isn't mapped or because they lie outside the workspace, as `/tmp/b` does.
test.each([
  ['asks', (at: string) => ({ asks: [{ file: { name: 'a', ...file(`${at}a`, '/mnt/a') }, target: 'b', instruction: '' }] })],
  ['branchedFrom', (at: string) => ({ chat: 'a', records: `${at}a`, title: `/home/ann/b`, work: `${at}c`, folder: `${at}d` })],
  ['attachments', (at: string) => ({ files: [{ filePath: '/home/ann/a' }], folders: [{ path: `${at}b`, mountName: 'b' }] })],
  ['folderChanges', (at: string) => ({ added: [{ path: `${at}a`, agentPath: '/home/ann/a' }], removed: [{ path: `${at}b` }] })],
  ['permissionAnswer', (at: string) => ({ kind: 'folder', target: `${at}a`, answer: 'allowed' })],
  ['permissionAnswer', () => ({ kind: 'app', target: '/home/ann/a', answer: 'allowed' })],
  ['taskEvent', (at: string) => ({ events: [{ files: [`${at}a`, '/tmp/b'] }, { handle: 'a' }] })],
  ['project', (at: string) => ({ project: { id: 'a', name: 'a', folders: [`${at}a`] } })],
  ['project', () => ({ project: null })],
  [
    'viewContext',
    (at: string) => ({
      screen: 'file',
      attached: [
        { kind: 'paths', items: [{ path: `${at}a` }] },
        { kind: 'page', title: 'a', url: '/home/ann/a' },
      ],
      chosen: [{ kind: 'file', ...file(`${at}a`, `${at}b`) }],
      file: file(`${at}a`),
      folder: { display: '/home/ann/a', mount: `${at}b`, selected: [] },
    }),
  ],
])('the paths in a %s note follow the workspace to another computer', (type, value) => {
  // The same data three times: as used here, as saved, and as used on a Windows computer. A field
  // `${at}a` is `workspace:/a` in the second and `C:\Ann\a` in the third.
  const [here, kept, there] = ['/home/ann/', 'workspace:/', 'C:\\Ann\\'].map((at) => data(type, value(at)))
  expect(portablePart(here, '/home/ann')).toEqual(kept)
  // Starts from the saved form, so it also shows that the separator follows the root of the
  // computer that reads the part, not the system running the test.
  expect(partOnThisComputer(kept, 'C:\\Ann')).toEqual(there)
})
