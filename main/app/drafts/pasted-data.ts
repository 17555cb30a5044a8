import { constants, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { open, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { copyToNewFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { makeFolderInDataSync } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openFileAt } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { temporaryFileFor } from '@tesselwick/workspace/lib/files/replace-file.ts'
import type { DraftPath } from '../../../src/shared/drafts.ts'
import { freeBytes } from '../../base/disks/free-bytes.ts'
import { whileNoted } from '../../base/files/unfinished-writes.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'

/** More than this isn't kept in memory. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024
/** Left free for smaller things that matter more. */
const LEFT_FREE_BYTES = 8 * 1024 * 1024

/**
 * Writes what is pasted into drafts to their folders. What a disk doesn't accept, because it is full or was unplugged, is kept in memory
 * until it does: a picture from the clipboard exists nowhere else.
 */
export function createPastedData() {
  const waiting = new Map<string, Buffer[]>()
  const sizeOf = (chunks: readonly Buffer[]) => chunks.reduce((sum, { length }) => sum + length, 0)

  function wait(file: string, chunks: Buffer[]) {
    const others = Array.from(waiting).flatMap(([each, its]) => (each === file ? [] : its))
    if (sizeOf([...others, ...chunks]) > MAX_WAITING_BYTES) throw new Error('ENOSPC: too much is waiting for a full disk')
    waiting.set(file, chunks)
  }

  function writeWaiting(file: string, chunks: readonly Buffer[]) {
    const temporary = temporaryFileFor(file)
    try {
      makeFolderInDataSync(path.dirname(file))
      if ((freeBytes(path.dirname(file)) ?? Infinity) < sizeOf(chunks) + LEFT_FREE_BYTES) return
      writeFileSync(temporary, Buffer.concat(chunks), { mode: 0o600 })
      renameSync(temporary, file)
      waiting.delete(file)
    } catch {
      // Still no room, or the disk is away. It is tried again.
      rmSync(temporary, { force: true })
    }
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
        const written = from === undefined ? [] : [partOf(file, from, error)]
        // Otherwise an incomplete file would be sent with the message.
        rmSync(file, { force: true })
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
        rmSync(temporary, { force: true })
        await whileNoted(temporary, async () => {
          // An agent may have swapped the file for a link since the person picked it.
          await using picked = await atPersonsPlace(from, openFileAt, { follow: true })
          await atPlaceWithin(path.dirname(temporary), temporary, (to) => copyToNewFile(picked, to))
          renameSync(temporary, file)
        })
      } catch (error) {
        rmSync(temporary, { force: true })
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
    flush(): boolean {
      for (const [file, chunks] of Array.from(waiting)) writeWaiting(file, chunks)
      return !waiting.size
    },
  }
}

/** Returns what was written before a piece failed, or throws that failure. */
function partOf(file: string, length: number, failure: unknown): Buffer {
  try {
    return readFileSync(file).subarray(0, length)
  } catch {
    throw failure
  }
}
