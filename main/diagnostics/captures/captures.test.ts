/*
 * Runs the capture modules together against real files: pictures are taken, edited, reverted, set
 * aside, swept, served and described for agents and reports. Each test gets its own user data
 * folder, so captures of one test can't show up in another. The system's trash is replaced by a
 * function that deletes the file and notes its name. Where time matters, `Date.now` is mocked and
 * restored within the test.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { OriginRequest } from '@tesselwick/desktop/types/origin.ts'
import sharp from 'sharp'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { MAX_ELEMENTS, type CaptureContext } from '../../../src/shared/captures.ts'
import { thesePictures } from '../../files/pictures/pictures.ts'
import { setCaptureEnvironment } from '../exceptions/environment.ts'
import { capturePath, capturesDir, originalsDir, readMeta, trashedDir } from './capture-files.ts'
import { captureAgentNote, capturesReportFile } from './capture-words.ts'
import {
  finishTrash,
  listCaptures,
  restoreCapture,
  revertCapture,
  saveCaptureEdit,
  setCaptureAside,
  sweepTrashed,
  takeCapture,
} from './captures.ts'
import { capturesNamedIn } from '../../base/captures-folder.ts'
import { createCapturesHost } from './captures-host.ts'
import { chunksOf, readCaptureText, withCaptureText } from './png-text.ts'

const picture = (width: number, height: number, background = 'red') =>
  sharp({ create: { width, height, channels: 3, background } })
    .png()
    .toBuffer()
/**
 * The sizes differ so that the width alone tells which picture a file holds: 1600 for the capture,
 * 300 for the edit.
 */
const [WINDOW, EDIT] = await Promise.all([picture(1600, 1000), picture(300, 200, 'blue')])
const CONTEXT: CaptureContext = {
  elements: [{ h: 99.6, label: 'div: All', w: 800, x: 0, y: 10.2 }],
  screen: 'Chat',
  theme: 'dark',
  viewport: { height: 500, width: 800 },
  zoom: 1.5,
}
/**
 * Only `picture` is needed of a window, so a plain object replaces it. `more` overrides single
 * fields of the context.
 */
const take = (more: Partial<CaptureContext> = {}) => takeCapture({ picture: async () => WINDOW }, { ...CONTEXT, ...more })

let trashed: string[] = []
const trashItem = async ({ at, name }: Place) => {
  rmSync(at)
  trashed.push(name)
}
// The returned function is run by Vitest after each test. A packaged app without a preview name
// makes `currentBuild` answer "production" without asking git.
beforeEach(() => {
  trashed = []
  const userDataDir = mkdtempSync(path.join(tmpdir(), 'captures-'))
  setCaptureEnvironment({ userDataDir, app: { channel: 'stable', flavor: 'release', packaged: true, version: '1.2.0' } })
  return () => rmSync(userDataDir, { recursive: true })
})
afterAll(() => thesePictures.end())

test('a capture contains the text of its window, in the picture’s own pixels, and the newest comes first', async () => {
  const [first, second] = [await take(), await take({ chatId: 'c-1', chatTitle: 'Tour' })]
  // The picture is 1600 pixels wide and the viewport 800, so the scale is 2: 99.6 becomes 199.2,
  // rounded to 199, and 10.2 becomes 20.4, rounded to 20.
  expect(first.meta?.elements).toEqual([{ h: 199, label: 'div: All', w: 1600, x: 0, y: 20 }])
  // A viewport without a width can't give a scale, so 1 is used and the values are only rounded:
  // 99.6 becomes 100.
  expect((await take({ viewport: { height: 0, width: 0 } })).meta?.elements[0]).toMatchObject({ h: 100, w: 800 })
  const listed = await listCaptures()
  expect(listed.map(({ name }) => name).slice(-2)).toEqual([second.name, first.name])
  expect(listed.at(-1)?.meta).toEqual(first.meta)
  expect(await sharp(capturePath(first.name)).metadata()).toMatchObject({ height: 1000, width: 1600 })
})

test('two captures at the same moment have separate files, and the longest possible text can be read back', async () => {
  // Both captures get the same `takenAt`, so only the attempt number in `writeNew` can lead to
  // different names.
  vi.spyOn(Date, 'now').mockReturnValue(1_700_000_000_000)
  // JSON writes this control character as a six-character escape, so 80 of them take 480 bytes.
  // That makes the metadata much longer than ordinary text would.
  const label = '\u0001'.repeat(80)
  const element = { h: 0.123456789, label, w: 1234.5, x: 1234.5, y: 1234.5 }
  const context = { chatTitle: '\u0001'.repeat(1000), elements: Array(MAX_ELEMENTS).fill(element) }
  const taken = await Promise.all([take(context), take(context)])
  vi.restoreAllMocks()
  expect(new Set(taken.map(({ name }) => name)).size).toBe(2)
  expect((await listCaptures()).map(({ meta }) => meta?.elements.length)).toEqual([MAX_ELEMENTS, MAX_ELEMENTS])
})

test('the text is only read if it comes before the picture data, and is written once', () => {
  const twice = withCaptureText(withCaptureText(WINDOW, { a: 1 }), { a: 2 })
  expect(readCaptureText(twice)).toEqual({ a: 2 })
  const chunks = chunksOf(twice)
  // The second call dropped the first text, and the one that is left stands directly behind the
  // header, which is chunk 0.
  expect(chunks.filter(({ type }) => type === 'iTXt')).toEqual([chunks[1]])
  const [text, end] = [twice.subarray(chunks[1].start, chunks[1].end), chunks.at(-1)!.start]
  // Moves the text chunk behind the picture data, just before the end chunk. The file still has
  // all its chunks, in another order.
  const late = Buffer.concat([twice.subarray(0, chunks[1].start), twice.subarray(chunks[1].end, end), text, twice.subarray(end)])
  expect(readCaptureText(late)).toBeUndefined()
  // Without its last byte the text chunk counts as cut off, so `chunksOf` stops before it and only
  // the header remains.
  expect(readCaptureText(twice.subarray(0, chunks[1].end - 1))).toBeUndefined()
  expect(() => withCaptureText(Buffer.from('GIF89a'), {})).toThrow('Not a PNG')
})

test('edits can be undone back to the state before the first one', async () => {
  const { meta, name } = await take()
  await saveCaptureEdit(name, EDIT)
  // The second edit finds an original already stored and leaves it alone. If it were overwritten,
  // the revert below would bring back the first edit, 300 pixels wide.
  const edited = await saveCaptureEdit(name, await picture(20, 20))
  expect(edited.meta).toEqual({ ...meta, edited: true, elements: [] })
  expect((await captureAgentNote(name)).note).toContain('cropped or marked up')
  const reverted = await revertCapture(name)
  expect(reverted).toMatchObject({ meta })
  expect(reverted.stamp).toBeGreaterThan(edited.stamp)
  expect(await sharp(capturePath(name)).metadata()).toMatchObject({ width: 1600 })
  // Reverting moves the original back instead of copying it, so a second revert finds no file.
  await expect(revertCapture(name)).rejects.toThrow('ENOENT')
  await expect(saveCaptureEdit(name, Buffer.from('no'))).rejects.toThrow("The edit isn't a PNG")
})

test('the original of a cropped picture is deleted with its capture, but not into the Trash, and Undo restores both', async () => {
  const { name } = await take()
  await saveCaptureEdit(name, EDIT)
  await setCaptureAside(name)
  // Listing with `trashItem` also starts a sweep. It has to spare this capture, which was set
  // aside less than an hour ago, and its original, or the two calls below would fail.
  expect(await listCaptures(trashItem)).toEqual([])
  await restoreCapture(name)
  await revertCapture(name)
  await saveCaptureEdit(name, EDIT)
  await setCaptureAside(name)
  await finishTrash(name, trashItem)
  // The second call finds nothing set aside and does nothing, so the name is noted once.
  await finishTrash(name, trashItem)
  expect(trashed).toEqual([name])
  // Only entries with a dot count, which passes over plain subfolders but would reveal a picture
  // or a temporary `.new` file left behind.
  expect(
    [capturesDir(), originalsDir(), trashedDir()].flatMap((folder) => readdirSync(folder).filter((entry) => entry.includes('.'))),
  ).toEqual([])
})

test('postponed deletions continue after a restart, and originals without a capture are deleted', async () => {
  const { name } = await take()
  await saveCaptureEdit(name, EDIT)
  await setCaptureAside(name)
  mkdirSync(originalsDir(), { recursive: true })
  // An original whose name exists neither among the captures nor among those set aside.
  writeFileSync(path.join(originalsDir(), 'capture-2020-01-01-00-00-00-000.png'), WINDOW)
  await sweepTrashed(trashItem)
  // The first sweep deletes just the orphan. The other original stays because its capture can
  // still be restored.
  expect([trashed, readdirSync(originalsDir())]).toEqual([[], [name]])
  // The sweep measures from `ctimeMs`, which `utimes` can't set to a chosen time, so the clock is
  // moved instead. Two hours is past the grace period of one.
  const soon = statSync(path.join(trashedDir(), name)).ctimeMs + 2 * 60 * 60 * 1000
  vi.spyOn(Date, 'now').mockReturnValue(soon)
  await sweepTrashed(trashItem)
  vi.restoreAllMocks()
  expect([trashed, readdirSync(originalsDir())]).toEqual([[name], []])
})

test('only captures are served, only in developer mode, and thumbnails show edits', async () => {
  const { name } = await take()
  let isOn = false
  const host = createCapturesHost(() => isOn)
  const ask = (asked: string, size = '') =>
    host({ method: 'GET', path: asked, query: new URLSearchParams({ size }) } as Partial<OriginRequest> as OriginRequest)
  expect(await ask(name)).toEqual({ status: 404 })
  isOn = true
  // A real picture outside the folder, so that the 404 can't come from a missing file.
  writeFileSync(path.join(capturesDir(), '../secret.png'), WINDOW)
  // The last name is formed like a capture's but has no file.
  for (const other of ['../secret.png', `originals/${name}`, '', 'capture-2020-01-01-00-00-00-000.png'])
    expect(await ask(other)).toEqual({ status: 404 })
  expect(await ask(name)).toMatchObject({ body: readFileSync(capturePath(name)) })
  const widthOf = async () => (await sharp(((await ask(name, 'thumb')) as { body: Buffer }).body).metadata()).width
  expect(await widthOf()).toBe(640)
  await saveCaptureEdit(name, EDIT)
  // The thumbnail made before the edit is not reused, and a picture narrower than 640 pixels isn't
  // enlarged.
  expect(await widthOf()).toBe(300)
  expect(existsSync(path.join(originalsDir(), name))).toBe(true)
})

test('captures are recognised in a text by their full paths', async () => {
  const [one, other] = [await take(), await take()]
  // Two levels up is the user data folder, to which `capturesFolderIn` adds `captures` and
  // `taken`.
  const data = path.join(capturesDir(), '../..')
  const { note } = await captureAgentNote(one.name)
  // Neither a bare file name nor a path in the folder of originals counts as naming a capture.
  expect(capturesNamedIn(`${note}\nNot ${other.name}, nor ${path.join(originalsDir(), other.name)}.`, data)).toEqual([
    capturePath(one.name),
  ])
})

test('an agent and a report are told what a capture shows', async () => {
  const { meta, name } = await take({ chatId: 'c-1', chatTitle: 'Tour', workspace: 'Home' })
  const { note, path: file } = await captureAgentNote(name)
  // The last line ends right after "taken" because the remark about an edit is only added to
  // edited captures.
  expect(note.split('\n')).toEqual([
    `Screenshot of the Tesselwick app window: ${file}`,
    'Open the image at that path to see what I captured.',
    '',
    expect.stringMatching(/^Taken: \d/),
    'Build: 1.2.0 production',
    'Screen: Chat, chat "Tour" (id c-1)',
    expect.stringMatching(/^Window: 800 × 500 at 150% zoom, dark theme, /),
    'Workspace: Home',
    '',
    expect.stringMatching(/"tesselwick-capture", including the on-screen box of every element when it was taken\.$/),
  ])
  const build = { env: 'preview' as const, name: 'rail', version: '1.2.0' }
  const { content } = await capturesReportFile([
    { image: 'image-1.png', meta: meta! },
    { image: 'image-2.png', meta: { ...meta!, build } },
  ])
  // `JSON.stringify` omits keys that are undefined, so the report has no `elements` key at all.
  const { elements: _, ...rest } = meta!
  expect(JSON.parse(content)).toEqual({
    captures: [
      { image: 'image-1.png', sameBuild: true, ...rest },
      { image: 'image-2.png', sameBuild: false, ...rest, build },
    ],
    sentFrom: { env: 'production', version: '1.2.0' },
  })
  expect(await readMeta(file)).toEqual(meta)
})
