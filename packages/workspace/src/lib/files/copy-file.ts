import { constants, statSync, utimesSync } from 'node:fs'
import { copyFile, open, rm, type FileHandle } from 'node:fs/promises'
import { copyAttributes } from './attributes.ts'
import { codeOf, openToRead } from './own-file.ts'

const PART_BYTES = 1024 * 1024
const OWNER_MAY_WRITE = 0o200

/**
 * Copies a file to an unused name, even while others are writing to it. Node.js's own copy hangs if the file becomes shorter, waiting for
 * the missing bytes. If `signal` is aborted, nothing is left at the new name.
 */
export async function copyToNewFile(from: string, to: string, signal?: AbortSignal): Promise<void> {
  const source = await openToRead(from)
  try {
    // If the disk supports it, both files share their data and nothing has to be copied.
    const isCloned = await copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE).then(
      () => true,
      (error: unknown) => {
        if (codeOf(error) === 'EEXIST') throw error
        return false
      },
    )
    if (isCloned) return copyAttributes(from, to)
    const { mode, size } = await source.stat()
    const copy = await open(to, 'wx', (mode & 0o777) | OWNER_MAY_WRITE)
    try {
      await pour(source, copy, size, signal)
      copyAttributes(from, to)
      if (!(mode & OWNER_MAY_WRITE)) await copy.chmod(mode & 0o777)
    } catch (error) {
      await copy.close()
      // On a full disk, a part of the file would take the last room.
      await rm(to, { force: true })
      throw error
    }
    await copy.close()
  } finally {
    await source.close()
  }
}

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
