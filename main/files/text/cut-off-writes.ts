import { hash } from 'node:crypto'
import { constants } from 'node:fs'
import { stat, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { atPlace, removeHeld, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf, NO_FOLLOW, NO_WAIT, openToRead, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { saveForPerson } from '../../permissions/places/persons-place.ts'
import { ensureFilesFolder, filesFolderPath } from '../../permissions/places/output-folder.ts'
import { availableFilename } from '../../base/files/available-filename.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { open, readdir, readFile, rm } from '../../base/files/own-data.ts'
import { NOTE_EXTENSION, noteWrite, WriteNoteSchema, writeNotesIn, type WriteNote } from '../../base/files/unfinished-writes.ts'
import type { Disk } from '../disk/disk.ts'
import { whenDisksAnswer } from '../disk/when-disk-answers.ts'

// Carries out what the notes of unfinished writes say, and makes those of files that are overwritten.

const digestOf = (bytes: Uint8Array) => hash('sha256', bytes, 'base64url')

type Over = { file: FileHandle; next: Uint8Array; old: Uint8Array; real: string }

/** Overwrites an open file, and keeps the old text until the new one is complete. If the disk fails, the old text is put back. */
export async function overwriteFile({ file, next, old, real }: Over): Promise<void> {
  const at = noteWrite({ path: real, texts: { old: digestOf(old), next: digestOf(next) } })
  const forgetKept = async () => at !== undefined && (await forget(at))
  try {
    if (at !== undefined) await Promise.all([keep(`${at}.old`, old), keep(`${at}.next`, next)])
  } catch (error) {
    await forgetKept()
    throw error
  }
  try {
    await put(file, next)
  } catch (error) {
    // If even this fails, for example on an unplugged disk, the next start still has the old text.
    await put(file, old)
    await forgetKept()
    throw error
  }
  await forgetKept()
}

async function keep(at: string, bytes: Uint8Array) {
  const kept = await open(at, 'wx', 0o600)
  try {
    await kept.writeFile(bytes)
    await kept.sync()
  } finally {
    await kept.close()
  }
}

/** Delete the note last: without it, nobody would find the texts. */
async function forget(at: string) {
  for (const ending of ['.next', '.old', NOTE_EXTENSION]) await rm(at + ending, { force: true })
}

/** Shortens the file last, so that the old text still has its space on a full disk. */
async function put(file: FileHandle, bytes: Uint8Array): Promise<void> {
  for (let at = 0; at < bytes.length;) at += (await file.write(bytes, at, bytes.length - at, at)).bytesWritten
  await file.truncate(bytes.length)
  await file.sync()
}

type Finishing = {
  userDataDir: string
  disk: Disk
  /** Gives the person the old text of a file that somebody has changed since. Without this function, such texts are kept for later. */
  offer?: (file: string, old: Uint8Array) => Promise<void>
}

/** Cleans up the interrupted writes of processes that have ended. */
export async function finishCutOffWrites({ disk, offer, userDataDir }: Finishing): Promise<void> {
  const folder = writeNotesIn(userDataDir)
  // Most computers have no such folder.
  const names = await readdir(folder).catch(() => [])
  for (const name of names.filter((each) => each.endsWith(NOTE_EXTENSION))) {
    const at = path.join(folder, name.slice(0, -NOTE_EXTENSION.length))
    try {
      const noted = WriteNoteSchema.parse(JSON.parse(await readFile(at + NOTE_EXTENSION, 'utf8')))
      if (runningPid(noted.process) !== undefined) continue
      await whenDisksAnswer([noted.path], disk)
      // The disk may have been unplugged, and may come back with the file.
      if (!(await stat(path.dirname(noted.path)).catch(() => undefined))) continue
      if (!noted.texts) await atItself(noted.path, async ({ at }) => removeHeld(at))
      else if (!(await putRight(noted.path, await keptTexts(at, noted.texts), offer))) continue
      await forget(at)
    } catch (error) {
      // Another process may be writing the note or may have just finished. The next start tries again.
      if (!(error instanceof SyntaxError) && codeOf(error) !== 'ENOENT') captureFor('files')(error)
    }
  }
}

type Texts = { old: Buffer; next: Buffer }

/** Returns whether nothing is left to do. */
async function putRight(real: string, texts: Texts | undefined, offer: Finishing['offer']): Promise<boolean> {
  // Either the texts were incomplete, so the file was never touched, or the write was finished.
  if (!texts) return true
  const { next, old } = texts
  const isSettled = await writtenBack(real, texts).catch((error: unknown) => {
    if (['ENOENT', 'EACCES', 'EISDIR', 'ELOOP'].includes(codeOf(error) ?? '')) return false
    throw error
  })
  if (isSettled || old.equals(next)) return true
  await offer?.(real, old)
  return offer !== undefined
}

/** Puts the old text back if the file holds an interrupted write. Returns false if it holds anything else. */
function writtenBack(real: string, { next, old }: Texts): Promise<boolean> {
  return atItself(real, async ({ at }) => {
    const file = await openToRead(at, constants.O_RDWR | NO_FOLLOW | NO_WAIT)
    try {
      const there = await file.readFile()
      if (there.equals(next) || there.equals(old)) return true
      if (!isCutOff(there, { next, old })) return false
      await put(file, old)
      return true
    } finally {
      await file.close()
    }
  })
}

function atItself<Answer>(real: string, work: (place: Place) => Promise<Answer>): Promise<Answer> {
  const judge = (place: string) => {
    if (place !== real) throw withCode('EACCES', `a link leads ${real} elsewhere`)
  }
  return atPlace(real, { follow: false, judge }, work)
}

/** Whether the file starts with a part of the new text and continues with the old one. */
function isCutOff(there: Buffer, { next, old }: Texts): boolean {
  let written = 0
  while (written < there.length && written < next.length && there[written] === next[written]) written++
  return there.subarray(written).equals(old.subarray(written))
}

async function keptTexts(at: string, digests: NonNullable<WriteNote['texts']>): Promise<Texts | undefined> {
  try {
    const [old, next] = await Promise.all([readFile(`${at}.old`), readFile(`${at}.next`)])
    return digestOf(old) === digests.old && digestOf(next) === digests.next ? { old, next } : undefined
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}

/** Saves a file's earlier text beside it, or in the person's folder for files if nothing can be added there. Returns its path. */
export async function keepEarlierText(file: string, old: Uint8Array): Promise<string> {
  const { dir, ext, name } = path.parse(file)
  const wanted = `${name} (earlier text)${ext}`
  const keepIn = async (folder: string) => {
    const at = path.join(folder, await availableFilename(folder, wanted))
    await saveForPerson(at, old)
    return at
  }
  return keepIn(dir).catch(async () => {
    await ensureFilesFolder()
    return keepIn(filesFolderPath())
  })
}
