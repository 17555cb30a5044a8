import { constants } from 'node:fs'
import { copyFile, open, realpath, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { freeBytes } from '../../base/disks/free-bytes.ts'
import { handOverFolder, handOverFolders } from '../../base/files/hand-over-folder.ts'
import { HEADER_BYTES, readHeader } from './database-header.ts'
import type { AskedFile } from './database-jobs.ts'

/** Copying a larger file takes too much room and time. */
const MOST_BYTES = 500 * 1024 ** 2
/** What a copy must leave free for other programs. */
const SPARE_BYTES = 1024 ** 3
const LOOK_AGAIN_MS = 50
const LOOK_AGAIN_AT_MOST_MS = 1000
/**
 * No write takes this long from its last change to the journal until the journal's end. An older journal was left by a crash, or belongs to
 * a change that hasn't reached the database yet.
 */
const JOURNAL_IS_OLD_MS = 10_000
/** The person may look at another table of the same database. */
const KEPT_MS = 60_000

type Place = { file: string; isLocking: boolean }
type StillCopy = { folder: string; file: string; version: string; readers: number; timer?: NodeJS.Timeout }

/**
 * Lets databases be read without disturbing the programs that use them. A database with a write-ahead log is read where it is. Any other
 * would be locked by its readers, and writes of other programs would fail. So it is copied between two writes, once for each version.
 */
export function createStillCopies({ mostBytes = MOST_BYTES, keptMs = KEPT_MS } = {}) {
  const copies = new Map<string, StillCopy>()

  function drop(copy: StillCopy) {
    clearTimeout(copy.timer)
    // If it can't be removed now, it goes with the leftovers of this run.
    void rm(copy.folder, { force: true, recursive: true }).catch(() => {})
  }
  function keep(file: string, copy: StillCopy | undefined) {
    const former = copies.get(file)
    if (copy) copies.set(file, copy)
    else copies.delete(file)
    if (former && !former.readers) drop(former)
  }

  /** Returns where to read the file, and for a copy also what to call afterwards. */
  async function placeFor(file: string, signal?: AbortSignal): Promise<Place & { leave?: () => void }> {
    for (let wait = LOOK_AGAIN_MS; ; wait = Math.min(wait * 2, LOOK_AGAIN_AT_MOST_MS)) {
      signal?.throwIfAborted()
      const now = await stateOf(file)
      if (!now.isLocking) return { file, isLocking: false }
      const copy = now.size > mostBytes ? undefined : await copyOf(file, now)
      if (!copy) return { file, isLocking: true }
      if (copy !== 'changing') {
        clearTimeout(copy.timer)
        copy.readers++
        const leave = () => {
          copy.readers--
          if (copy.readers) return
          if (copies.get(file) === copy) copy.timer = setTimeout(() => keep(file, undefined), keptMs).unref()
          else drop(copy)
        }
        return { file: copy.file, isLocking: false, leave }
      }
      await pause(wait, undefined, { signal })
    }
  }

  /** Undefined if there is no room for a copy. */
  async function copyOf(file: string, { size, version }: FileState): Promise<StillCopy | 'changing' | undefined> {
    const journal = await journalOf(file)
    if (journal === 'busy') return 'changing'
    const known = copies.get(file)
    if (known?.version === version + journal) return known
    const folder = await handOverFolder()
    const copy: StillCopy = { folder, file: path.join(folder, 'copy.db'), version: version + journal, readers: 0 }
    try {
      if ((freeBytes(folder) ?? Infinity) < size + SPARE_BYTES) return undefined
      await copyFile(file, copy.file, constants.COPYFILE_FICLONE)
      if (journal) await copyFile(`${file}-journal`, `${copy.file}-journal`, constants.COPYFILE_FICLONE)
      // Compared in this order, since a write begins with the journal and ends with it.
      if ((await journalOf(file)) !== journal || (await stateOf(file)).version !== version) return 'changing'
      keep(file, copy)
      return copy
    } catch (error) {
      if (isDiskFull(error)) return undefined
      throw error
    } finally {
      if (copies.get(file) !== copy) drop(copy)
    }
  }

  return {
    /** Calls `read` with the place at which the database can be read. Waits while another program is writing to it. */
    async read<Answer>(given: string, read: (place: AskedFile) => Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
      // The log and the journal lie beside the file itself, not beside a link to it.
      const real = await realpath(given)
      const { leave, ...place } = await inTurn(`still copy of ${real}`, () => placeFor(real, signal))
      try {
        return await read({ copies: await handOverFolders(), ...place })
      } finally {
        leave?.()
      }
    },
  }
}

type FileState = { isLocking: boolean; size: number; version: string }

async function stateOf(file: string): Promise<FileState> {
  const opened = await open(file)
  try {
    const { buffer } = await opened.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0)
    const { changes, hasLog, isDatabase } = readHeader(buffer)
    const { ctimeNs, ino, size } = await opened.stat({ bigint: true })
    return { isLocking: isDatabase && !hasLog, size: Number(size), version: [ino, ctimeNs, size, changes].join(' ') }
  } finally {
    await opened.close()
  }
}

/** Whether a write is under way. If not, returns the state of an older journal, which has to be copied too, or an empty text. */
async function journalOf(file: string): Promise<string> {
  const opened = await open(`${file}-journal`).catch(() => undefined)
  if (!opened) return ''
  try {
    // After a write, programs delete the journal, empty it or clear its beginning.
    const { buffer, bytesRead } = await opened.read(Buffer.alloc(1), 0, 1, 0)
    if (!bytesRead || !buffer[0]) return ''
    const { mtimeMs, size } = await opened.stat()
    return Math.abs(Date.now() - mtimeMs) < JOURNAL_IS_OLD_MS ? 'busy' : ` ${mtimeMs} ${size}`
  } finally {
    await opened.close()
  }
}
