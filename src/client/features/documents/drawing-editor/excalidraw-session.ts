import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { createFileSession, type FileSession, type FileSessionOptions } from '../../../common/files/live/file-session.ts'
import { changedStretch } from '../../../../shared/text-edits.ts'
import { sameElement, sceneVersion, type ImageFile, type SceneElement } from './scene/element.ts'
import { mergeScene } from './scene/merge.ts'
import { byId, type Scene } from './scene/read.ts'
import { changedSettings, settingsOf, type SceneSettings } from './scene/settings.ts'
import { isSaved, unsavedDrawingOf, withUnsaved, type UnsavedDrawing } from './scene/unsaved.ts'
import { sceneText, type DrawnScene } from './scene/write.ts'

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

type ExcalidrawSessionOptions = FileSessionOptions & {
  canvas: DrawingCanvas
  initial: { scene: Scene; version: string }
  onExternalChange: (change: ExternalDrawing) => void
  reader: SceneReader
}

export type ExcalidrawSession = Omit<FileSession, 'edited' | 'keep'> & {
  /** Must be called with every report of the canvas. Most of them aren't edits. */
  onCanvasChange: (elements: readonly SceneElement[], appState: unknown, files: DrawnScene['files']) => void
  /** Whether the canvas lacks something that an earlier one left unsaved. */
  lacks: (left: UnsavedDrawing) => boolean
  putBack: (left: UnsavedDrawing) => void
  /** Measures text again once its fonts have loaded, because a file opens before that. */
  remeasureTextOnceFontsLoad: () => Promise<void>
}

export const BROKEN_FILE = 'The drawing in the file is incomplete right now, so the file was left as it is.'

/** Keeps a canvas and its file in sync while the person draws and others write to the file. */
export function createExcalidrawSession({
  canvas,
  initial,
  onExternalChange,
  reader,
  ...options
}: ExcalidrawSessionOptions): ExcalidrawSession {
  let disk = initial
  /** The canvas as last reported. Undefined until it has drawn the file. */
  let drawn: DrawnScene | undefined
  /** The settings that the file and the canvas last agreed on. */
  let syncedSettings = initial.scene.settings
  let seen = { version: 0, settings: '' }
  let isDestroyed = false

  const versionOf = ({ elements, settings }: DrawnScene) => ({
    version: sceneVersion(elements),
    settings: JSON.stringify(settings),
  })
  const whole = () => (drawn ? sceneText(disk.scene, drawn) : disk.scene.text)

  const {
    edited,
    keep: _keep,
    ...session
  } = createFileSession<{ before: Scene }>(
    {
      version: () => disk.version,
      whole,
      isCut: (content) => !isRecord(jsonOf(content)),
      isUnsaved: () => drawn !== undefined && !isSaved(unsavedDrawingOf(disk.scene, drawn)),
      unsavedEdits: ({ hasFailed }) => ({
        baseVersion: disk.version,
        edits: drawn && unsavedDrawingOf(disk.scene, drawn),
        ...(hasFailed && { base: disk.scene.text, content: [changedStretch(disk.scene.text, whole())] }),
      }),
      nextSave() {
        const [before, text] = [disk.scene, whole()]
        if (!drawn || text === before.text) return undefined
        // Copied, because the canvas changes its elements in place.
        const saved = { elements: drawn.elements.map((element) => ({ ...element })), settings: drawn.settings }
        return {
          content: [changedStretch(before.text, text)],
          written(version) {
            syncedSettings = saved.settings
            disk = { scene: reader.readOwn(text, before, saved.elements) ?? before, version }
            return { before }
          },
        }
      },
      takeIn({ content, version }, unread) {
        const theirs = reader.read(content, disk.scene)
        if (!theirs) throw new Error(BROKEN_FILE)
        mergeIn(theirs, version, writersBase(theirs, unread))
      },
      // Merging now would disturb the person's stroke.
      isBusy: () => !drawn || canvas.isPressed(),
    },
    options,
  )

  function mergeIn(theirs: Scene, version: string, base: Scene): void {
    if (!drawn) return
    const merged = mergeScene({ base: base.elements, ours: drawn.elements, theirs: theirs.elements })
    const added = Object.values(theirs.files).filter(({ id }) => !drawn?.files[id])
    const own = changedSettings(syncedSettings, drawn.settings)
    const settings = Object.fromEntries(Object.entries(changedSettings(base.settings, theirs.settings)).filter(([name]) => !(name in own)))
    disk = { scene: theirs, version }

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
    if (merged.changed.length) void remeasureTextOnceFontsLoad()
  }

  /** The drawing that the other writer started from: the one on disk, or an earlier one that is closer to the result. */
  function writersBase(theirs: Scene, recent: readonly { before: Scene }[]): Scene {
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
    ...session,
    onCanvasChange(elements, appState, pictures) {
      if (isDestroyed) return
      const isFirst = !drawn
      drawn = { elements, files: pictures, settings: settingsOf(appState) }
      const now = versionOf(drawn)
      if (now.version === seen.version && now.settings === seen.settings) return
      seen = now
      // The canvas's first report describes the file that it opened, and isn't an edit.
      if (isFirst) return
      edited()
    },
    lacks: (left) => drawn !== undefined && !isSaved(unsavedDrawingOf(disk.scene, withUnsaved(drawn, left))),
    putBack(left) {
      if (!drawn) return
      const { elements, settings } = withUnsaved(drawn, left)
      if (left.files.length) canvas.addFiles(left.files)
      canvas.update({ elements, settings, isOwn: true })
    },
    remeasureTextOnceFontsLoad,
    async destroy() {
      await session.destroy()
      isDestroyed = true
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
