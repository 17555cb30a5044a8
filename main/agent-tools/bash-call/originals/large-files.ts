import { closeSync, constants, copyFileSync, fstatSync, openSync, readSync, rmSync, statSync, type Stats, writeSync } from 'node:fs'
import path from 'node:path'
import { giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { codeOf, NO_FOLLOW, pathOfOpen, READ_FLAGS, whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { freeBytes, isSpareRoom } from '../../../base/disks/free-bytes.ts'
import { isOnLocalDisk } from '../../../base/disks/local-disk.ts'

// Keeps what large files hold while commands run, without anybody else's program ever waiting for that. Some disks make copies that share
// their data with the file. Elsewhere, a few files are copied before a command, and the rest is held open: a file that is replaced or removed
// can still be read then, but not one that is overwritten.

/** A file as it was when it was held. */
export type LargeFile = {
  /** Its real path then. */
  real: string
  /** Where its content can be read. Undefined if a program has overwritten it, or if others needed the room. */
  find: () => string | undefined
  letGo: () => void
}

type Stamp = { changedAt: number; id: string; size: number }
type Holding = {
  /** For copies. */
  folder: string
  /** Whether the command names the file. */
  isNamed: boolean
  isLate: () => boolean
}
type Held = { isNamed: boolean; real: string; users: number; was: Stats } & ({ copy: string; isShared: boolean } | { descriptor: number })

/** What disks answer that can't make copies which share data, or not with a file of another disk. */
const CANNOT_CLONE = new Set(['EINVAL', 'ENOSYS', 'ENOTSUP', 'ENOTTY', 'EOPNOTSUPP', 'EXDEV'])
/** Programs that the app starts, and its other work, need descriptors too. */
const MOST_FILES = 2000
/** How much is copied before commands, until all of them have ended. */
const MOST_COPIED_BYTES = 100 * 1024 * 1024
const PART_BYTES = 1024 * 1024

export function createLargeFiles(freeOf = freeBytes) {
  /** Several commands can run at the same time. Copies stay until all replies have ended, since the next command needs them again. */
  const all = new Map<string, Held>()
  /** Files that were copied for a command. If one has changed since, a program is at work on it, and no copy would last. */
  const copied = new Set<string>()
  /** The numbers of disks whose copies can't share data. */
  const cannotClone = new Set<number>()
  let copiedBytes = 0
  let copies = 0

  function hold(file: string, id: string, { folder, isLate, isNamed }: Holding): Held | undefined {
    if (all.size >= MOST_FILES) return undefined
    let descriptor: number | undefined
    try {
      descriptor = openSync(file, READ_FLAGS | NO_FOLLOW)
      const own = { isNamed, real: whereIsOpen(descriptor, file), users: 0, was: fstatSync(descriptor) }
      const copy = path.join(folder, `${Date.now()}-${++copies}`)
      const isShared = clone(descriptor, file, copy, own.was)
      if (isShared || copyAhead(descriptor, id, copy, own.was, isLate)) return { ...own, copy, isShared }
      // A file on a network disk that is removed while it is open keeps programs from removing its folder.
      if (!isOnLocalDisk(pathOfOpen(descriptor, file))) return undefined
      const held = { ...own, descriptor }
      descriptor = undefined
      return held
    } catch {
      return undefined // The file can't be read, so it can't be kept either.
    } finally {
      if (descriptor !== undefined) closeSync(descriptor)
    }
  }

  function clone(descriptor: number, file: string, copy: string, was: Stats): boolean {
    if (cannotClone.has(was.dev)) return false
    try {
      copyFileSync(pathOfOpen(descriptor, file), copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE)
      giveTime(copy, was.mtimeMs)
      // Where an open file has no path of its own, the name may have led elsewhere by then.
      if (statSync(copy).size === was.size) return true
      rmSync(copy)
      return false
    } catch (error) {
      // Other errors are about this file.
      if (CANNOT_CLONE.has(codeOf(error) ?? '')) cannotClone.add(was.dev)
      return false
    }
  }

  function copyAhead(descriptor: number, id: string, copy: string, was: Stats, isLate: () => boolean): boolean {
    if (copied.has(id) || copiedBytes + was.size > MOST_COPIED_BYTES || !isSpareRoom(freeOf(path.dirname(copy)), was.size, copiedBytes))
      return false
    copied.add(id)
    const isWhole = pour(descriptor, copy, was, isLate)
    if (isWhole) copiedBytes += was.size
    else rmSync(copy, { force: true })
    return isWhole
  }

  function forget(key: string, held: Held): void {
    all.delete(key)
    if ('descriptor' in held) return closeSync(held.descriptor)
    if (!held.isShared) copiedBytes -= held.was.size
    rmSync(held.copy, { force: true })
  }

  return {
    hold(file: string, { changedAt, id, size }: Stamp, holding: Holding): LargeFile | undefined {
      const key = `${id} ${changedAt} ${size}`
      const held = all.get(key) ?? hold(file, id, holding)
      if (!held) return undefined
      all.set(key, held)
      held.users++
      held.isNamed ||= holding.isNamed
      const isHeld = () => all.get(key) === held
      return {
        real: held.real,
        find: () => (isHeld() ? ('copy' in held ? held.copy : isAsItWas(held) ? pathOf(held.descriptor) : undefined) : undefined),
        letGo() {
          held.users--
          if (!held.users && 'descriptor' in held && isHeld()) forget(key, held)
        },
      }
    },
    /** Lets go of files if others need the room: first those that no command names. Call this all the time while commands run. */
    makeRoom(): void {
      const taking = Array.from(all).flatMap(([key, held]) => {
        const bytes = bytesOf(held)
        return bytes ? [{ bytes, held, key, on: 'copy' in held ? held.copy : pathOf(held.descriptor) }] : []
      })
      for (const disk of Map.groupBy(taking, ({ held }) => held.was.dev).values()) {
        let taken = disk.reduce((sum, { bytes }) => sum + bytes, 0)
        for (const { bytes, held, key, on } of disk.toSorted((one, other) => Number(one.held.isNamed) - Number(other.held.isNamed))) {
          if (isSpareRoom(freeOf(on), 0, taken)) break
          forget(key, held)
          taken -= bytes
        }
      }
    },
    /** A reply has ended. */
    rest(): void {
      for (const [key, held] of Array.from(all)) if (!held.users) forget(key, held)
      copied.clear()
    },
  }
}

/** What a held file takes up that would be free otherwise. A copy that shares its data takes nothing until the file has changed. */
function bytesOf(held: Held): number {
  const { real, was } = held
  if ('descriptor' in held) return fstatSync(held.descriptor).nlink ? 0 : was.size
  return held.isShared && isSame(was, statSync(real, { throwIfNoEntry: false })) ? 0 : was.size
}

/** Copies an open file. Returns false if that takes too long, or if somebody is writing to the file. */
function pour(descriptor: number, copy: string, was: Stats, isLate: () => boolean): boolean {
  const target = openSync(copy, 'wx', 0o600)
  try {
    const part = Buffer.allocUnsafe(PART_BYTES)
    for (let at = 0; at < was.size;) {
      const count = isLate() ? 0 : readSync(descriptor, part, 0, part.length, at)
      if (!count) return false
      writeSync(target, part, 0, count)
      at += count
    }
  } catch {
    return false // The disk is full or broken.
  } finally {
    closeSync(target)
  }
  giveTime(copy, was.mtimeMs)
  return isSame(was, fstatSync(descriptor))
}

const isSame = (was: Stats, now: Stats | undefined) => now?.ino === was.ino && now.mtimeMs === was.mtimeMs && now.size === was.size
const isAsItWas = ({ descriptor, was }: { descriptor: number; was: Stats }) => isSame(was, fstatSync(descriptor))

/** Also leads to a file that has no name any more. */
const pathOf = (descriptor: number) => `/proc/self/fd/${descriptor}`
