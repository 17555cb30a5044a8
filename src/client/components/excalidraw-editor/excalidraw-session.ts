import type { LiveSession } from '../../lib/live-files/open-editors.ts'
import { createFileWriter } from '../../lib/live-files/file-writer.ts'
import { createSaveQueue, type OnSaveStatus } from '../../lib/live-files/save-queue.ts'
import type { EditKeeper } from '../../lib/live-files/unsaved-edits.ts'
import type { ReadText, TextFiles } from '../code-editor/live-text.ts'
import { changedStretch } from '../document-viewers/csv/csv-session.ts'
import { sameElement, sceneVersion, type ImageFile, type SceneElement } from './scene/element.ts'
import { mergeScene } from './scene/merge.ts'
import { byId, type Scene } from './scene/read.ts'
import { changedSettings, settingsOf, type SceneSettings } from './scene/settings.ts'
import { isSaved, unsavedDrawingOf, withUnsaved, type UnsavedDrawing } from './scene/unsaved.ts'
import { sceneText, type DrawnScene } from './scene/write.ts'
import { SAVE_AGAIN_MS } from '../../../shared/save-pace.ts'

export type DrawingCanvas = {
  /** Replaces elements and settings. The change isn't an undo step unless `isOwn` is set. */
  update: (update: { elements?: readonly SceneElement[]; settings?: Partial<SceneSettings>; isOwn?: boolean }) => void
  addFiles: (files: readonly ImageFile[]) => void
  /** Whether the person is in the middle of a stroke. */
  isPressed: () => boolean
}

/** Reads drawings from text and measures the text in them. */
export type SceneReader = {
  read: (text: string, before?: Scene) => Scene | undefined
  /** Reads a text that the session wrote from these elements, without measuring anything again. */
  readOwn: (text: string, before: Scene, elements: readonly SceneElement[]) => Scene | undefined
  /** Loads the fonts, and resolves to whether any of them is new. */
  loadFonts: (elements: readonly SceneElement[]) => Promise<boolean>
  /** The text elements whose size has changed since they were last measured. */
  resized: (elements: readonly SceneElement[]) => readonly SceneElement[]
}

export type ExternalDrawing = {
  /** How many elements another writer changed. */
  changed: number
  /** How many of these changes were dropped because the person had changed the same thing. */
  conflicts: number
}

type ExcalidrawSessionOptions = {
  canvas: DrawingCanvas
  files: TextFiles
  hostPath: string
  initial: { scene: Scene; version: string }
  /** Keeps unsaved edits until the file has them. */
  keeper?: EditKeeper
  onExternalChange: (change: ExternalDrawing) => void
  onStatus: OnSaveStatus
  onUnsaveable: () => void
  reader: SceneReader
}

export type ExcalidrawSession = LiveSession & {
  /** Must be called with every report of the canvas. Most of them aren't edits. */
  onCanvasChange: (elements: readonly SceneElement[], appState: unknown, files: DrawnScene['files']) => void
  /** Whether the canvas lacks something that an earlier one left unsaved. */
  lacks: (left: UnsavedDrawing) => boolean
  putBack: (left: UnsavedDrawing) => void
  /** Measures text again once its fonts have loaded, because a file opens before that. */
  remeasureTextOnceFontsLoad: () => Promise<void>
  /** Saves at the person's request, which also creates the file again if it is gone. */
  saveAgain: () => void
}

const BUSY_RETRY_MS = 250
/** Many programs empty a file before they fill it, so an empty one is read this many times. */
const CUT_READS = 8
const READ_AGAIN_MS = 30
/** An invalid file may be valid again in a moment, or never. */
const BROKEN_RETRY_MS = 1000
const BROKEN_RETRY_MOST_MS = 60_000
export const BROKEN_FILE = 'The drawing in the file is incomplete right now, so the file was left as it is.'

/** Keeps a canvas and its file in sync while the person draws and others write to the file. */
export function createExcalidrawSession(options: ExcalidrawSessionOptions): ExcalidrawSession {
  const { canvas, files, hostPath, initial, keeper, onExternalChange, onStatus, onUnsaveable, reader } = options
  let disk = initial
  /** The canvas as last reported. Undefined until it has drawn the file. */
  let drawn: DrawnScene | undefined
  /** The settings that the file and the canvas last agreed on. */
  let syncedSettings = initial.scene.settings
  let seen = { version: 0, settings: '' }
  const writer = createFileWriter<{ before: Scene }>({
    files,
    hostPath,
    whole: () => (drawn ? sceneText(disk.scene, drawn) : disk.scene.text),
  })
  let isDestroyed = false
  let brokenTries = 0
  let retry: ReturnType<typeof setTimeout> | undefined
  const queue = createSaveQueue({ label: `Drawing of ${hostPath}`, onStatus, save })

  const versionOf = ({ elements, settings }: DrawnScene) => ({
    version: sceneVersion(elements),
    settings: JSON.stringify(settings),
  })
  const retryIn = (ms: number, again: () => void) => {
    clearTimeout(retry)
    if (!isDestroyed) retry = setTimeout(again, ms)
  }

  const keep = () => keeper?.keep(() => ({ baseVersion: disk.version, edits: drawn && unsavedDrawingOf(disk.scene, drawn) }))
  const isAllSaved = () => !drawn || isSaved(unsavedDrawingOf(disk.scene, drawn))

  async function save() {
    const before = disk.scene
    const text = drawn ? sceneText(before, drawn) : before.text
    if (!drawn || text === before.text) return allSaved()
    onStatus('saving')
    // Copied, because the canvas changes its elements in place.
    const saved = { elements: drawn.elements.map((element) => ({ ...element })), seen, settings: drawn.settings }
    const content = [changedStretch(before.text, text)]
    const answer = await writer.write({ baseVersion: disk.version, content })
    if (!answer.ok) {
      // Merging now would disturb the person's stroke.
      if (canvas.isPressed() && !isDestroyed) return queue.schedule(BUSY_RETRY_MS)
      if (!(await takeIn({ ...answer, saveable: true }))) return waitForWhole()
      return queue.schedule(SAVE_AGAIN_MS)
    }
    writer.saved(answer.version, { before })
    brokenTries = 0
    syncedSettings = saved.settings
    disk = { scene: reader.readOwn(text, before, saved.elements) ?? before, version: answer.version }
    if (seen === saved.seen) return allSaved()
    // The person has drawn more meanwhile.
    keep()
    onStatus('saved')
    return isDestroyed ? undefined : queue.schedule()
  }
  function allSaved() {
    keeper?.forget()
    onStatus('saved')
  }

  function waitForWhole(): never {
    retryIn(Math.min(BROKEN_RETRY_MS * 2 ** brokenTries++, BROKEN_RETRY_MOST_MS), () => queue.schedule(0))
    throw new Error(BROKEN_FILE)
  }

  async function pull() {
    const isBusy = () => !drawn || canvas.isPressed()
    const newer = isDestroyed || isBusy() ? null : await files.readNewer(hostPath, disk.version)
    if (isDestroyed) return
    if (isBusy()) retryIn(BUSY_RETRY_MS, () => void queue.pull(pull))
    else if (newer) await takeIn(newer)
  }

  /** Returns whether the file holds a valid drawing. If it doesn't yet, nothing happens until the file changes again. */
  async function takeIn(found: ReadText): Promise<boolean> {
    let read = found
    for (let reads = 0; reads < CUT_READS; reads++) {
      if (read.saveable && read.content.trim() && mergeIn(read)) return true
      await new Promise((resolve) => setTimeout(resolve, READ_AGAIN_MS))
      read = await files.read(hostPath)
    }
    if (!read.saveable) onUnsaveable()
    return read.saveable && mergeIn(read)
  }

  function mergeIn({ content, version }: Pick<ReadText, 'content' | 'version'>): boolean {
    if (!drawn || version === disk.version) return true
    const theirs = reader.read(content, disk.scene)
    if (!theirs) return false
    brokenTries = 0
    const base = writersBase(theirs, version)
    const merged = mergeScene({ base: base.elements, ours: drawn.elements, theirs: theirs.elements })
    const added = Object.values(theirs.files).filter(({ id }) => !drawn?.files[id])
    const own = changedSettings(syncedSettings, drawn.settings)
    const settings = Object.fromEntries(Object.entries(changedSettings(base.settings, theirs.settings)).filter(([name]) => !(name in own)))
    disk = { scene: theirs, version }
    writer.forgetSaves()

    if (added.length) {
      canvas.addFiles(added.map((file) => ({ ...file })))
      drawn = { ...drawn, files: { ...drawn.files, ...Object.fromEntries(added.map((file) => [file.id, file])) } }
    }
    syncedSettings = { ...syncedSettings, ...settings }
    drawn = { ...drawn, settings: { ...drawn.settings, ...settings } }
    if (merged.changed.length) drawn = { ...drawn, elements: merged.elements }
    // Set before the canvas reports the change, so that it isn't mistaken for an edit by the person.
    seen = versionOf(drawn)
    if (merged.changed.length || Object.keys(settings).length)
      canvas.update({ ...(merged.changed.length && { elements: merged.elements }), ...(Object.keys(settings).length && { settings }) })
    // The canvas may have renumbered the elements.
    seen = versionOf(drawn)
    if (merged.changed.length || merged.conflicts) onExternalChange({ changed: merged.changed.length, conflicts: merged.conflicts })
    if (isAllSaved()) allSaved()
    else {
      keep()
      queue.schedule()
    }
    if (merged.changed.length) void remeasureTextOnceFontsLoad()
    return true
  }

  /** The drawing that the other writer started from: the one on disk, or an earlier one that is closer to the result. */
  function writersBase(theirs: Scene, version: string): Scene {
    const recent = writer.unreadBy(version)
    let [nearest, least] = [disk.scene, recent.length ? differenceOf(disk.scene, theirs) : 0]
    for (const { before } of recent.toReversed()) {
      const difference = differenceOf(before, theirs)
      if (difference < least) [nearest, least] = [before, difference]
    }
    return nearest
  }

  async function remeasureTextOnceFontsLoad() {
    if (!drawn || !(await reader.loadFonts(drawn.elements)) || isDestroyed) return
    const sized = byId(reader.resized(drawn.elements))
    if (!sized.size) return
    drawn = { ...drawn, elements: drawn.elements.map((element) => sized.get(element.id) ?? element) }
    canvas.update({ elements: drawn.elements })
    seen = versionOf(drawn)
    // Measure the file's text with the same fonts.
    disk = { ...disk, scene: reader.read(disk.scene.text) ?? disk.scene }
  }

  return {
    onCanvasChange(elements, appState, pictures) {
      if (isDestroyed) return
      const isFirst = !drawn
      drawn = { elements, files: pictures, settings: settingsOf(appState) }
      const now = versionOf(drawn)
      if (now.version === seen.version && now.settings === seen.settings) return
      seen = now
      // The canvas's first report describes the file that it opened, and isn't an edit.
      if (isFirst) return
      keep()
      queue.schedule()
    },
    flush: queue.flush,
    pull({ isChosen } = {}) {
      if (isChosen) writer.forgetSaves()
      return queue.pull(pull)
    },
    lacks: (left) => drawn !== undefined && !isSaved(unsavedDrawingOf(disk.scene, withUnsaved(drawn, left))),
    putBack(left) {
      if (!drawn) return
      const { elements, settings } = withUnsaved(drawn, left)
      if (left.files.length) canvas.addFiles(left.files)
      canvas.update({ elements, settings, isOwn: true })
    },
    remeasureTextOnceFontsLoad,
    saveAgain() {
      writer.bringBack()
      queue.schedule(0)
    },
    async destroy() {
      await queue.flush()
      isDestroyed = true
      writer.end()
      clearTimeout(retry)
      queue.cancel()
      keeper?.end()
    },
  }
}

/** How many elements differ between two drawings. */
function differenceOf(before: Scene, after: Scene): number {
  const left = byId(before.elements)
  let difference = 0
  for (const element of after.elements) {
    const other = left.get(element.id)
    if (!other || !sameElement(other, element)) difference++
    left.delete(element.id)
  }
  return difference + left.size
}
