import { constants, copyFileSync, linkSync, lstatSync, mkdirSync, realpathSync, rmdirSync, rmSync, type BigIntStats } from 'node:fs'
import { copyFile, open } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { freeBytes, mayKeep } from '../../base/disks/free-bytes.ts'
import { keptElsewhereOn } from '../../base/files/own-data.ts'
import type { Lost, Original } from './journal.ts'
import { hasReserve, hasRoom, makeRoom, noteOtherDisk } from './disk-room.ts'

// What files held before an agent changed them. The app keeps originals of what it writes itself, and the keeper those of what programs
// change, both with this code. It doesn't need an open workspace. All stores are closed to agents, and the files come from held places.

/** What an original was like, in the form of the journal. */
export const statsOf = (was: BigIntStats): Omit<Original, 'copy' | 'lost'> => ({
  id: idIn(was),
  size: Number(was.size),
  mode: Number(was.mode),
  written: writtenIn(was),
  changed: inMs(was.ctimeNs),
  owner: [Number(was.uid), Number(was.gid)],
  ...(was.isFile() && was.nlink > 1n && { names: Number(was.nlink) }),
})

/** As `idOf` gives it. */
export const idIn = ({ birthtimeNs, dev, ino }: BigIntStats): string => (birthtimeNs > 0n ? `${ino}@${birthtimeNs}` : `${dev}:${ino}`)

/** When it was last written, with the same fraction as in `mtimeMs` of ordinary stats. */
export const writtenIn = ({ mtimeNs }: BigIntStats): number => inMs(mtimeNs)
const inMs = (ns: bigint) => Number(ns / NS_PER_S) * 1000 + Number(ns % NS_PER_S) / 1_000_000
const NS_PER_S = 1_000_000_000n

/** The originals of one journal. */
export class Originals {
  /** Counts on from the time, because the app and the keeper write into the same folder. */
  private count = Date.now() * 1000 + Math.floor(Math.random() * 1000)
  private readonly store: string
  private readonly folder: string
  /** The folder on another disk in which something was kept last. */
  private elsewhere: string | undefined

  constructor(store: string, journal: string) {
    this.store = store
    this.folder = path.join(store, 'originals', journal)
  }

  /**
   * Keeps what is about to lose its name under another one, which costs nothing, however large it is. Returns nothing if the disk can't, or
   * if something else has come to the place.
   */
  link(at: string | Buffer, name: string, was: BigIntStats): string | undefined {
    let copy = this.free(name)
    let refused = linkTo(copy, at)
    if (refused === 'EXDEV') {
      const folder = this.folderOnDiskOf(String(at), was)
      if (folder === undefined) return undefined
      copy = path.join(folder, path.basename(copy))
      if (folder !== this.elsewhere) noteOtherDisk(this.store, path.dirname(folder))
      this.elsewhere = folder
      refused = linkTo(copy, at)
      if (refused) removeEmpty(folder)
    }
    // A disk without such links, or somebody else's file.
    if (refused) return undefined
    const { dev, ino } = lstatSync(copy)
    if (ino === Number(was.ino) && dev === Number(was.dev)) return copy
    rmSync(copy, { force: true })
    return undefined
  }

  /**
   * How a file can be kept that is overwritten. On a nearly full disk it can't stay, since each new version takes some of the room that is left
   * there. Undefined if there is none for a copy, either.
   */
  wayToKeep(at: string, { size }: BigIntStats): 'link' | 'copy' | undefined {
    if (hasReserve(at)) return 'link'
    return mayKeep(freeBytes(this.store), Number(size)) ? 'copy' : undefined
  }

  /** Copies a small file at once. Returns nothing if that has to be done by `copy`. */
  copySmall(at: string, name: string, was: BigIntStats): { copy: string } | undefined {
    if (was.size > MOST_AT_ONCE_BYTES || !hasRoom(this.store, Number(was.size))) return undefined
    const copy = this.free(name)
    for (const isAgain of [false, true]) {
      try {
        copyFileSync(at, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
        return { copy }
      } catch (error) {
        if (isAgain || codeOf(error) !== 'ENOENT') return undefined
        this.makeFolder()
      }
    }
    return undefined
  }

  /** Copies a file that is about to be written in place, to a path from `free`. With `withinMs`, gives up on a file for which that isn't enough. */
  async copy(at: string | Buffer, copy: string, was: BigIntStats, withinMs = Infinity): Promise<{ copy: string } | { lost: Lost }> {
    const size = Number(was.size)
    try {
      this.makeFolder()
      if (hasReserve(this.store) && (await sharesData(copy, at))) return { copy }
      if (!hasRoom(this.store, size) && !(await makeRoom(this.store, size, path.basename(this.folder)))) return { lost: 'no room' }
      if (!(await copyTo(copy, at, withinMs))) return { lost: 'too slow' }
      return { copy }
    } catch (error) {
      rmSync(copy, { force: true })
      if (codeOf(error) === 'ENOSPC' || codeOf(error) === 'EDQUOT') return { lost: 'no room' }
      return { lost: 'unreadable' }
    }
  }

  /** Links only work within one disk. Returns the folder for originals on that of a file, unless it is the store's own, mounted once more. */
  private folderOnDiskOf(file: string, { dev }: BigIntStats): string | undefined {
    try {
      const around = realpathSync(path.dirname(file))
      if (lstatSync(around).dev !== Number(dev) || lstatSync(this.store).dev === Number(dev)) return undefined
      const kept = keptElsewhereOn(around)
      return kept && path.join(kept, path.basename(this.folder))
    } catch {
      // The folder is gone, or its name isn't text.
      return undefined
    }
  }

  private makeFolder() {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
  }

  /** A path for the next original. */
  free(name: string): string {
    const [ending = ''] = /\.\w{1,10}$/.exec(name) ?? []
    return path.join(this.folder, `${(this.count++).toString(36)}${ending}`)
  }
}

/** Nothing is left on a disk for which there is no use. */
function removeEmpty(folder: string) {
  try {
    rmdirSync(folder)
  } catch {
    // Something is in it, or it was never made.
  }
}

/** Returns the error's code if that can't be done. */
function linkTo(copy: string, at: string | Buffer): string | undefined {
  for (const isAgain of [false, true]) {
    try {
      linkSync(at, copy)
      return undefined
    } catch (error) {
      if (isAgain || codeOf(error) !== 'ENOENT') return codeOf(error) ?? 'EIO'
    }
    try {
      mkdirSync(path.dirname(copy), { recursive: true, mode: 0o700 })
    } catch (error) {
      // The disk is full, or can't be written to.
      return codeOf(error) ?? 'EIO'
    }
  }
  return undefined
}

/** Takes less than a millisecond. */
const MOST_AT_ONCE_BYTES = 1024 * 1024

/** Whether the disk could make a copy that takes no room, since it shares the file's data. */
const sharesData = (copy: string, at: string | Buffer): Promise<boolean> =>
  copyFile(at, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE).then(
    () => true,
    () => false,
  )

const CHUNK_BYTES = 4 * 1024 * 1024

/** Returns false if it took too long. */
async function copyTo(copy: string, at: string | Buffer, withinMs: number): Promise<boolean> {
  if (withinMs === Infinity) {
    await copyFile(at, copy, constants.COPYFILE_EXCL)
    return true
  }
  const until = performance.now() + withinMs
  await using from = await open(at, constants.O_RDONLY | constants.O_NONBLOCK)
  await using to = await open(copy, 'w', 0o600)
  const chunk = Buffer.allocUnsafe(CHUNK_BYTES)
  for (;;) {
    const { bytesRead } = await from.read(chunk, 0, CHUNK_BYTES, null)
    if (bytesRead === 0) return true
    if (performance.now() > until) break
    await to.writeFile(chunk.subarray(0, bytesRead))
  }
  rmSync(copy, { force: true })
  return false
}
