import { mkdir, open, readdir, readFile, rename, rm, stat, utimes } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { Capture, CaptureContext, CaptureMeta } from '../../../src/shared/captures.ts'
import { capturePath, capturesDir, checkedName, nameFor, originalsDir, readCapture, readMeta, trashedDir } from './capture-files.ts'
import { CAPTURE_NAME_PATTERN } from '../../base/captures-folder.ts'
import { currentBuild } from './current-build.ts'
import { isPng, pngWidth, withCaptureText } from './png-text.ts'

/** Moves a file to the system's trash. */
type TrashItem = (path: string) => Promise<void>

const LAST_ATTEMPT = 51
/** Well over the time for which the toast offers to undo it: that stays for as long as the pointer rests on it. */
const TRASHED_GRACE_MS = 60 * 60 * 1000
const READ_AT_ONCE = 16

/** What changes captures comes one after the other, so that none finds the files of another half moved. */
const changing = <Answer>(change: () => Promise<Answer>): Promise<Answer> => inTurn('captures', change)

/** Takes the picture of a window's page and keeps it, with what the window says about itself. */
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

/** Answers the name under which nothing lay yet. */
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
      // Half a picture is none.
      await rm(capturePath(name), { force: true }).catch(() => {})
      throw error
    } finally {
      await handle.close()
    }
  }
}

/** Every capture, the newest first. */
export async function listCaptures(trashItem?: TrashItem): Promise<Capture[]> {
  if (trashItem) void sweepTrashed(trashItem)
  const names = (await namesIn(capturesDir())).filter((name) => CAPTURE_NAME_PATTERN.test(name))
  const captures = await fewAtOnce(names, READ_AT_ONCE, (name) => readCapture(name).catch(() => undefined))
  const timeOf = ({ meta, stamp }: Capture) => meta?.takenAt ?? stamp
  return captures.filter((capture) => capture !== undefined).toSorted((one, other) => timeOf(other) - timeOf(one))
}

/** None where the folder can't be read, as before the first capture. */
const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => [])
const isThere = (file: string): Promise<boolean> =>
  stat(file).then(
    () => true,
    () => false,
  )

/** Lays an edit over a capture. The picture from before the first one stays, so that it can be put back. */
export function saveCaptureEdit(name: string, png: Uint8Array): Promise<Capture> {
  return changing(async () => {
    if (!isPng(png)) throw new Error("The edit isn't a PNG")
    const file = capturePath(name)
    const before = await readMeta(file)
    const original = path.join(originalsDir(), name)
    if (!(await isThere(original))) {
      await mkdir(originalsDir(), { recursive: true })
      await replaceFile(original, await readFile(file))
    }
    // Elements no longer stand where they stood, and what was cut off is not to be told of.
    const meta: CaptureMeta | undefined = before && { ...before, elements: [], edited: true }
    // Written where the sweep finds what a crash leaves of it.
    await replaceFile(file, meta ? withCaptureText(png, meta) : png, { temporary: path.join(originalsDir(), '.new') })
    return readCapture(name)
  })
}

/** Puts back the picture from before the first edit. */
export function revertCapture(name: string): Promise<Capture> {
  return changing(async () => {
    const file = capturePath(name)
    await rename(path.join(originalsDir(), name), file)
    // The file may be exactly as old as the edit: by its age, whoever shows it knows that it is another picture.
    const now = new Date()
    await utimes(file, now, now)
    return readCapture(name)
  })
}

/** Takes a capture out of every list. It is not in the system's trash yet. */
export function setCaptureAside(name: string): Promise<void> {
  return changing(async () => {
    await mkdir(trashedDir(), { recursive: true })
    await rename(capturePath(name), path.join(trashedDir(), name))
  })
}

export const restoreCapture = (name: string): Promise<void> =>
  changing(() => rename(path.join(trashedDir(), checkedName(name)), capturePath(name)))

/** Sends a capture that was set aside on to the system's trash. */
export const finishTrash = (name: string, trashItem: TrashItem): Promise<void> => changing(() => trashAside(checkedName(name), trashItem))

/**
 * The picture from before an edit goes for good, and first: it may have been cropped to hide something, and the person, who sees one
 * picture, has thrown it away.
 */
async function trashAside(name: string, trashItem: TrashItem): Promise<void> {
  await rm(path.join(originalsDir(), name), { force: true })
  const aside = path.join(trashedDir(), name)
  if (await isThere(aside)) await trashItem(aside)
}

/**
 * Sends on what waited past its time, as after a quit while it could still be undone, and lets go of pictures from before an edit whose
 * captures are gone by another way. What fails is tried again the next time.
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
