import { constants, statSync, utimesSync } from 'node:fs'
import { copyFile, rm, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { copyAttributes } from './attributes.ts'
import { atPlaceWithin, openPlace, pathOfHeld, type Place } from './held-folder.ts'
import { openFileAt, type JudgedFile } from './judged-file.ts'
import { codeOf, READ_FLAGS } from './own-file.ts'

const PART_BYTES = 1024 * 1024
const OWNER_MAY_WRITE = 0o200

type CopyOptions = {
  /** If it is aborted, nothing is left at the new name. */
  signal?: AbortSignal | undefined
  /** Gives the copy the time at which the file was written. */
  keepTime?: boolean
}

/**
 * Copies an open file to an unused name, even while others are writing to it. Node.js's own copy hangs if the file becomes shorter, waiting
 * for the missing bytes.
 */
export async function copyToNewFile(from: JudgedFile, to: Place, { keepTime = false, signal }: CopyOptions = {}): Promise<void> {
  // If the disk supports it, both files share their data and nothing has to be copied.
  const isCloned = await copyFile(from.at, to.at, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE).then(
    () => true,
    (error: unknown) => {
      if (codeOf(error) === 'EEXIST') throw error
      return false
    },
  )
  const { mode, mtimeMs, size } = await from.handle.stat()
  const copy = await (isCloned
    ? openPlace(to, READ_FLAGS)
    : openPlace(to, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, (mode & 0o777) | OWNER_MAY_WRITE))
  try {
    if (!isCloned) await pour(from.handle, copy, size, signal)
    // The name may be another file's by now.
    const made = pathOfHeld(copy.fd, to.at)
    copyAttributes(from.at, made)
    if (keepTime) giveTime(made, mtimeMs)
    if (!isCloned && !(mode & OWNER_MAY_WRITE)) await copy.chmod(mode & 0o777)
  } catch (error) {
    await copy.close()
    // On a full disk, a part of the file would take the last room.
    await rm(to.at, { force: true })
    throw error
  }
  await copy.close()
}

/** Like `copyToNewFile`, within the app's own data: no agent can exchange the folders there, so paths are enough. */
export const copyOwnFile = (from: string, to: string, options?: CopyOptions): Promise<void> =>
  atPlaceWithin(path.dirname(from), from, async (source) => {
    await using file = await openFileAt(source)
    await atPlaceWithin(path.dirname(to), to, (target) => copyToNewFile(file, target, options))
  })

/** The difference between two neighbouring times of today, as Node.js sets them in seconds. */
const TIME_STEP = 2 ** -22

/** Sets exactly the time at which a file was written. Node.js sets times a little less finely than it reads them. */
export function giveTime(file: string, mtimeMs: number): void {
  for (const steps of [0, 1, -1, 2, -2]) {
    if (statSync(file).mtimeMs === mtimeMs) return
    const time = mtimeMs / 1000 + steps * TIME_STEP
    utimesSync(file, time, time)
  }
}

/** Copies no more than the size at the start, because a log may grow faster than it is copied. */
async function pour(source: FileHandle, copy: FileHandle, size: number, signal?: AbortSignal) {
  const part = Buffer.allocUnsafe(Math.min(size, PART_BYTES))
  for (let at = 0; at < size;) {
    signal?.throwIfAborted()
    const { bytesRead } = await source.read(part, 0, Math.min(part.length, size - at), at)
    if (!bytesRead) return
    await copy.writeFile(part.subarray(0, bytesRead))
    at += bytesRead
  }
}
