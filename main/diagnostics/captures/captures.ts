import { mkdir, open, readdir, readFile, rename, rm, stat, utimes } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { atPlaceWithin, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { Capture, CaptureContext, CaptureMeta } from '../../../src/shared/captures.ts'
import { capturePath, capturesDir, checkedName, nameFor, originalsDir, readCapture, readMeta, trashedDir } from './capture-files.ts'
import { CAPTURE_NAME_PATTERN } from '../../base/captures-folder.ts'
import { currentBuild } from './current-build.ts'
import { isPng, pngWidth, withCaptureText } from './png-text.ts'

/** Moves a file to the system's trash. */
type TrashItem = (thing: Place) => Promise<void>

const LAST_ATTEMPT = 51
/** Much longer than the toast that offers to undo. The toast stays for as long as the pointer rests on it. */
const TRASHED_GRACE_MS = 60 * 60 * 1000
const READ_AT_ONCE = 16

/** Runs changes to captures one at a time, so that none finds another's files half moved. */
const changing = <Answer>(change: () => Promise<Answer>): Promise<Answer> => inTurn('captures', change)

/** Takes a picture of a window's page and stores it with the window's metadata. */
export async function takeCapture(contents: Pick<AppWindow, 'picture'>, context: CaptureContext): Promise<Capture> {
  const picture = await contents.picture()
  const { chatId, chatTitle, elements, screen, theme, viewport, workspace, zoom } = context
  const scale = viewport.width > 0 ? pngWidth(picture) / viewport.width : 1
  const scaled = (value: number) => Math.round(value * scale)
  const meta: CaptureMeta = {
    build: await currentBuild(),
    ...(chatId !== undefined && { chatId }),
    ...(chatTitle !== undefined && { chatTitle }),
    elements: elements.map(({ h, label, w, x, y }) => ({ h: scaled(h), label, w: scaled(w), x: scaled(x), y: scaled(y) })),
    os: { arch: os.arch(), platform: os.platform(), release: os.release() },
    screen,
    takenAt: Date.now(),
    theme,
    window: { height: Math.round(viewport.height), width: Math.round(viewport.width) },
    ...(workspace !== undefined && { workspace }),
    zoom,
  }
  await mkdir(capturesDir(), { recursive: true })
  return { name: await writeNew(withCaptureText(picture, meta), meta.takenAt), stamp: meta.takenAt, meta }
}

/** Returns the unused name under which it was written. */
async function writeNew(png: Uint8Array, takenAt: number): Promise<string> {
  for (let attempt = 0; ; attempt++) {
    const name = nameFor(takenAt, attempt)
    const handle = await open(capturePath(name), 'wx').catch((error: unknown) => {
      if (codeOf(error) !== 'EEXIST' || attempt === LAST_ATTEMPT) throw error
    })
    if (!handle) continue
    try {
      await handle.writeFile(png)
      return name
    } catch (error) {
      await rm(capturePath(name), { force: true }).catch(() => {})
      throw error
    } finally {
      await handle.close()
    }
  }
}

/** All captures, newest first. */
export async function listCaptures(trashItem?: TrashItem): Promise<Capture[]> {
  if (trashItem) void sweepTrashed(trashItem)
  const names = (await namesIn(capturesDir())).filter((name) => CAPTURE_NAME_PATTERN.test(name))
  const captures = await fewAtOnce(names, READ_AT_ONCE, (name) => readCapture(name).catch(() => undefined))
  const timeOf = ({ meta, stamp }: Capture) => meta?.takenAt ?? stamp
  return captures.filter((capture) => capture !== undefined).toSorted((one, other) => timeOf(other) - timeOf(one))
}

/** Empty if the folder can't be read, as before the first capture. */
const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => [])
const isThere = (file: string): Promise<boolean> =>
  stat(file).then(
    () => true,
    () => false,
  )

/** Replaces a capture's picture by an edited one. The picture before the first edit is kept, so that it can be restored. */
export function saveCaptureEdit(name: string, png: Uint8Array): Promise<Capture> {
  return changing(async () => {
    if (!isPng(png)) throw new Error("The edit isn't a PNG")
    const file = capturePath(name)
    const before = await readMeta(file)
    const original = path.join(originalsDir(), name)
    if (!(await isThere(original))) {
      await mkdir(originalsDir(), { recursive: true })
      await replaceOwnFile(original, await readFile(file))
    }
    // After an edit, elements are no longer where they were, and whatever was cropped away must not be mentioned.
    const meta: CaptureMeta | undefined = before && { ...before, elements: [], edited: true }
    // The temporary file is in a folder that the sweep cleans, in case of a crash.
    await replaceOwnFile(file, meta ? withCaptureText(png, meta) : png, { temporary: path.join(originalsDir(), '.new') })
    return readCapture(name)
  })
}

/** Restores the picture from before the first edit. */
export function revertCapture(name: string): Promise<Capture> {
  return changing(async () => {
    const file = capturePath(name)
    await rename(path.join(originalsDir(), name), file)
    // The original may have the same modification time as the edit. A new one lets windows notice that the picture changed.
    const now = new Date()
    await utimes(file, now, now)
    return readCapture(name)
  })
}

/** Removes a capture from all lists, without moving it to the system's trash yet. */
export function setCaptureAside(name: string): Promise<void> {
  return changing(async () => {
    await mkdir(trashedDir(), { recursive: true })
    await rename(capturePath(name), path.join(trashedDir(), name))
  })
}

export const restoreCapture = (name: string): Promise<void> =>
  changing(() => rename(path.join(trashedDir(), checkedName(name)), capturePath(name)))

/** Moves a capture that was set aside to the system's trash. */
export const finishTrash = (name: string, trashItem: TrashItem): Promise<void> => changing(() => trashAside(checkedName(name), trashItem))

/**
 * Deletes the picture from before an edit first, and for good. It may have been cropped to hide something, and the person sees only one
 * picture, which they have thrown away.
 */
async function trashAside(name: string, trashItem: TrashItem): Promise<void> {
  await rm(path.join(originalsDir(), name), { force: true })
  const aside = path.join(trashedDir(), name)
  if (await isThere(aside)) await atPlaceWithin(trashedDir(), aside, trashItem)
}

/**
 * Moves captures to the trash whose time to undo is over, for example after a quit. Also deletes pictures from before an edit whose
 * captures are gone. Failures are retried next time.
 */
export function sweepTrashed(trashItem: TrashItem): Promise<void> {
  return changing(async () => {
    for (const name of await namesIn(trashedDir())) {
      const { ctimeMs } = await stat(path.join(trashedDir(), name)).catch(() => ({ ctimeMs: Infinity }))
      if (Date.now() - ctimeMs > TRASHED_GRACE_MS) await trashAside(name, trashItem).catch(() => {})
    }
    for (const name of await namesIn(originalsDir())) {
      const [isKept, isAside] = await Promise.all([capturesDir(), trashedDir()].map((folder) => isThere(path.join(folder, name))))
      if (!isKept && !isAside) await rm(path.join(originalsDir(), name), { force: true }).catch(() => {})
    }
  })
}
