import { constants } from 'node:fs'
import { open, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { copyToNewFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { makeFolderInData } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openFileAt } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { hasRoom } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { temporaryFileFor } from '@tesselwick/workspace/lib/files/replace-file.ts'
import type { DraftPath } from '../../../src/shared/drafts.ts'
import { whileNoted } from '../../base/files/unfinished-writes.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import type { DraftDisk } from './draft-disk.ts'

/** More than this isn't kept in memory. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024
/** Left free for smaller things that matter more. */
const LEFT_FREE_BYTES = 8 * 1024 * 1024
const FLUSHES_WITHIN_MS = 3000

/**
 * Writes what is pasted into drafts to their folders. What a disk doesn't accept, because it is full or was unplugged, is kept in memory
 * until it does: a picture from the clipboard exists nowhere else.
 */
export function createPastedData(disk: DraftDisk) {
  const waiting = new Map<string, Buffer[]>()
  let flushing: Promise<void> | undefined
  const sizeOf = (chunks: readonly Buffer[]) => chunks.reduce((sum, { length }) => sum + length, 0)

  function wait(file: string, chunks: Buffer[]) {
    const others = Array.from(waiting).flatMap(([each, its]) => (each === file ? [] : its))
    if (sizeOf([...others, ...chunks]) > MAX_WAITING_BYTES) throw new Error('ENOSPC: too much is waiting for a full disk')
    waiting.set(file, chunks)
  }

  async function writeWaiting(file: string, chunks: readonly Buffer[]) {
    const temporary = temporaryFileFor(file)
    try {
      await makeFolderInData(path.dirname(file))
      if (!(await hasRoom(path.dirname(file), sizeOf(chunks) + LEFT_FREE_BYTES))) return
      await writeFile(temporary, Buffer.concat(chunks), { mode: 0o600 })
      // The person may have removed it meanwhile, or more of it has come.
      if (waiting.get(file) !== chunks) return await rm(temporary, { force: true })
      await rename(temporary, file)
      waiting.delete(file)
    } catch {
      // Still no room, or the disk is away. It is tried again.
      await rm(temporary, { force: true }).catch(() => {})
    }
  }

  async function writeAll() {
    for (const [file, chunks] of Array.from(waiting)) await writeWaiting(file, chunks)
  }

  return {
    /** Writes a piece that begins at `from`, or the first one. Returns the file's size so far. */
    async write(file: string, bytes: Buffer, from?: number): Promise<number> {
      const before = waiting.get(file)
      const size = (from ?? 0) + bytes.length
      if (before && from !== undefined) {
        wait(file, [...before, bytes])
        return size
      }
      waiting.delete(file)
      if (disk.isSilent() && from === undefined) {
        wait(file, [bytes])
        return size
      }
      // Don't follow links, because another program may have put one in the file's place. Only the first piece may create the file, so that
      // a deleted one doesn't come back incomplete.
      const begin = from === undefined ? constants.O_CREAT | constants.O_TRUNC : constants.O_APPEND
      try {
        const handle = await open(file, constants.O_WRONLY | begin | (constants.O_NOFOLLOW ?? 0))
        try {
          await handle.writeFile(bytes)
        } finally {
          await handle.close()
        }
      } catch (error) {
        const written = from === undefined ? [] : [await partOf(file, from, error)]
        // Otherwise an incomplete file would be sent with the message.
        await rm(file, { force: true })
        wait(file, [...written, bytes])
      }
      return size
    },
    /** Copies a file that another program may soon delete. Returns its size. */
    async copy(file: string, from: string): Promise<number> {
      const found = await stat(from)
      if (!found.isFile()) throw new Error('Only files can be copied to a draft')
      waiting.delete(file)
      // Under a name that isn't sent, until it is complete.
      const temporary = temporaryFileFor(file)
      try {
        // Left by an earlier run.
        await rm(temporary, { force: true })
        await whileNoted(temporary, async () => {
          // An agent may have swapped the file for a link since the person picked it.
          await using picked = await atPersonsPlace(from, openFileAt, { follow: true })
          await atPlaceWithin(path.dirname(temporary), temporary, (to) => copyToNewFile(picked, to))
          await rename(temporary, file)
        })
      } catch (error) {
        await rm(temporary, { force: true })
        if (found.size > MAX_WAITING_BYTES) throw error
        wait(file, [await readFile(from)])
      }
      return found.size
    },
    /** Returns what will lie in a folder once there is room. */
    waitingIn: (dir: string): DraftPath[] =>
      Array.from(waiting.keys()).flatMap((file) => (path.dirname(file) === dir ? { kind: 'file', path: file } : [])),
    isWaiting: (): boolean => waiting.size > 0,
    /** Drops what the person has removed. Returns whether it was still waiting. */
    drop: (file: string): boolean => waiting.delete(file),
    /** Tries again to write what is waiting. Returns whether all of it is written. */
    async flush(): Promise<boolean> {
      if (!disk.isSilent()) flushing ??= writeAll().finally(() => (flushing = undefined))
      if (flushing) await withinTimeout(flushing, FLUSHES_WITHIN_MS)
      return !waiting.size
    },
  }
}

/** Returns what was written before a piece failed, or throws that failure. */
async function partOf(file: string, length: number, failure: unknown): Promise<Buffer> {
  try {
    return (await readFile(file)).subarray(0, length)
  } catch {
    throw failure
  }
}
