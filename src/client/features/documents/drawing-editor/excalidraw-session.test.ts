/*
 * Runs the drawing session against a real temporary file, with a plain object as the canvas.
 * `open` writes the file, starts a session on it and returns handles: `draw` acts as the person,
 * `write` as another program, and `onDisk` and `places` read the result. It sets up no disk
 * watcher, so after an outside write the tests call `pull`, or rely on `flush` to take the new
 * text into account. Each call has its own folder, removed when the test ends.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { filesOnDisk as files } from '../../../../../main/files/text/files-on-disk.fixture.ts'
import type { TextFiles } from '../code-editor/live-text.ts'
import { BROKEN_FILE, createExcalidrawSession, type ExternalDrawing, type SceneReader } from './excalidraw-session.ts'
import type { ImageFiles, SceneElement } from './scene/element.ts'
import { byId, readScene, type Restore } from './scene/read.ts'

vi.mock('../../../common/base/window-logger.ts', () => ({ logger: { error: () => {} } }))

const restore: Restore = (raws) => raws.map((raw) => ({ version: 1, angle: 0, ...raw }))
const reader: SceneReader = {
  read: (text, before) => readScene(text, restore, before),
  // Takes the canvas's own elements by id in place of restored ones, and drops ids the canvas
  // doesn't have.
  readOwn(text, before, elements) {
    const own = byId(elements)
    return readScene(text, (raws) => raws.flatMap(({ id }) => own.get(id) ?? []), before)
  },
  loadFonts: async () => false,
  resized: () => [],
}

/**
 * Two boxes with the same id carry the same version and nonce unless overridden, even if their `x`
 * differs.
 */
const box = (id: string, more: object = {}) => ({ id, type: 'rectangle', x: 1, y: 1, width: 9, version: 5, versionNonce: 7, ...more })
const fileOf = (...elements: object[]) => JSON.stringify({ elements, appState: {} }, null, 2)

/** A drawing on disk and the canvas on which a person draws. */
async function open(content: string, given: Partial<TextFiles> = {}) {
  const folder = mkdtempSync(path.join(tmpdir(), 'tesselwick-drawing-'))
  const hostPath = path.join(folder, 'plan.excalidraw')
  writeFileSync(hostPath, content)
  const { version } = await files.read(hostPath)
  const scene = reader.read(content)
  if (!scene) throw new Error('This is no drawing')
  // The elements are cloned, because `draw` changes them in place and would otherwise also alter
  // the scene the session started from.
  const canvas = {
    elements: structuredClone([...scene.elements]) as SceneElement[],
    appState: {} as object,
    files: {} as ImageFiles,
    isPressed: false,
    told: [] as ExternalDrawing[],
    errors: [] as (string | undefined)[],
  }
  // Uses `session` before its declaration, so it must not run until the next statement has
  // finished.
  const report = () => session.onCanvasChange(canvas.elements, canvas.appState, canvas.files)
  const session = createExcalidrawSession({
    canvas: {
      // Reports back at once, so the session also hears of the changes it made itself.
      update({ elements = canvas.elements, settings }) {
        Object.assign(canvas, { elements: [...elements], appState: { ...canvas.appState, ...settings } })
        report()
      },
      addFiles: (added) => (canvas.files = { ...canvas.files, ...Object.fromEntries(added.map((file) => [file.id, file])) }),
      isPressed: () => canvas.isPressed,
    },
    files: { ...files, ...given },
    hostPath,
    initial: { scene, version },
    onExternalChange: (change) => canvas.told.push(change),
    onStatus: (status, detail) => status === 'error' && canvas.errors.push(detail),
    onUnsaveable: () => {},
    reader,
  })
  report()
  onTestFinished(async () => {
    // Destroying is awaited first, because a save that is still running needs the folder.
    await session.destroy()
    rmSync(folder, { recursive: true })
  })
  /** Changes an element in place, like the canvas does. */
  const draw = (id: string, change: object) => {
    const element = canvas.elements.find((one) => one.id === id)
    // The new version and nonce mark the change. An unknown id adds a box instead.
    if (element) Object.assign(element, change, { version: (element.version ?? 0) + 1, versionNonce: Math.random() })
    else canvas.elements = [...canvas.elements, box(id, change)]
    report()
  }
  return {
    canvas,
    draw,
    session,
    write: (text: string) => writeFileSync(hostPath, text),
    onDisk: () => readFileSync(hostPath, 'utf8'),
    // Id and `x` of each element in file order, so a box `b` at 4 reads `b4`.
    places: () => JSON.parse(readFileSync(hostPath, 'utf8')).elements.map(({ id, x }: SceneElement) => `${id}${String(x)}`),
  }
}

test('opening, scrolling and selecting write nothing, and a stroke is saved', async () => {
  const write = vi.fn<TextFiles['write']>(files.write)
  const text = fileOf(box('a'), box('b'))
  const { canvas, draw, onDisk, places, session } = await open(text, { write })
  session.onCanvasChange(canvas.elements, { scrollX: 40, zoom: { value: 2 } }, {})
  await session.pull()
  await session.flush()
  expect([onDisk(), write.mock.calls.length]).toEqual([text, 0])
  draw('b', { x: 4 })
  await session.flush()
  expect(places()).toEqual(['a1', 'b4'])
  // Nothing changed since the last save, so this must not write again.
  await session.flush()
  expect(write).toHaveBeenCalledTimes(1)
})

test('if both changed the same version, the person’s is saved, and they are told', async () => {
  const { canvas, draw, places, session, write } = await open(fileOf(box('a'), box('b'), box('c')))
  draw('a', { x: 3 })
  draw('b', { isDeleted: true })
  // All three reach version 6 here, the same number that `draw` gave to `a` and `b`. Only `c` has
  // no rival change, so it alone is taken over: one change, two conflicts.
  write(fileOf(box('a', { x: 8, version: 6 }), box('b', { x: 8, version: 6 }), box('c', { x: 8, version: 6 })))
  await session.flush()
  expect(places()).toEqual(['a3', 'c8'])
  expect(canvas.told).toEqual([{ changed: 1, conflicts: 2 }])
})

test('a program that had read the file before the last save removes nothing', async () => {
  const { canvas, draw, places, session, write } = await open(fileOf(box('a'), box('b')))
  draw('new', {})
  draw('a', { x: 3 })
  await session.flush()
  expect(places()).toEqual(['a3', 'b1', 'new1'])
  // This text lacks `new` and has the old `a`, as if read before that save. `b` moves without a
  // new version number, and the move must still be found.
  write(fileOf(box('a'), box('b', { x: 5 }), box('program')))
  await session.pull()
  await session.flush()
  expect(places()).toEqual(['a3', 'b5', 'program1', 'new1'])
  write(fileOf(box('a', { x: 3 }), box('b', { x: 5 })))
  // With `isChosen`, absence from the file does count as removal, so `new` and `program` go.
  await session.pull({ isChosen: true })
  expect(canvas.elements.filter(({ isDeleted }) => !isDeleted).map(({ id }) => id)).toEqual(['a', 'b'])
})

test('a damaged file is never overwritten, and gets the strokes once it is repaired', async () => {
  const { canvas, draw, onDisk, places, session, write } = await open(fileOf(box('a')))
  const broken = fileOf(box('a'), box('b')).slice(0, -20)
  write(broken)
  await session.pull()
  draw('a', { x: 3 })
  await session.flush()
  expect(canvas.errors).toContain(BROKEN_FILE)
  expect(onDisk()).toBe(broken)
  write(fileOf(box('a'), box('b')))
  await session.pull()
  await session.flush()
  expect(places()).toEqual(['a3', 'b1'])
})

test('another writer’s version waits until the pointer is released', async () => {
  const { canvas, session, write } = await open(fileOf(box('a')))
  canvas.isPressed = true
  write(fileOf(box('a', { x: 6 })))
  await session.pull()
  await pause(300)
  expect(canvas.elements[0]?.x).toBe(1)
  // No report or pull follows the release, so the session has to notice it by itself.
  canvas.isPressed = false
  await expect.poll(() => canvas.elements[0]?.x).toBe(6)
})

test('the background keeps the person’s colour and gets the other writer’s grid', async () => {
  const { canvas, onDisk, session, write } = await open(fileOf(box('a')))
  session.onCanvasChange(canvas.elements, (canvas.appState = { viewBackgroundColor: '#111' }), {})
  // Both sides set a colour but only the file sets a grid, so the settings have to be merged one
  // by one.
  write(JSON.stringify({ elements: [box('a')], appState: { viewBackgroundColor: '#222', gridSize: 30 } }))
  await session.flush()
  expect(canvas.appState).toMatchObject({ gridSize: 30 })
  expect(JSON.parse(onDisk()).appState).toEqual({ viewBackgroundColor: '#111', gridSize: 30 })
})

test('unsaved changes of an earlier canvas are restored, next to what was changed since', async () => {
  const { draw, places, session } = await open(fileOf(box('a', { y: 9 }), box('b')))
  // Compared with `before`, `a` moved, `b` was deleted and `c` was added. The file meanwhile has
  // another `y` for `a`.
  const left = {
    before: [box('a'), box('b')],
    elements: [box('a', { x: 4 }), box('b', { isDeleted: true }), box('c')],
    files: [],
    settings: {},
  }
  expect(session.lacks(left)).toBe(true)
  session.putBack(left)
  await session.flush()
  expect(places()).toEqual(['a4', 'c1'])
  expect(session.lacks(left)).toBe(false)
  draw('c', { x: 2 })
})
