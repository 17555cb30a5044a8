import { spawn } from 'node:child_process'
import { closeSync, constants, copyFileSync, fstatSync, openSync, realpathSync, rmSync, statSync, type Stats } from 'node:fs'
import path from 'node:path'
import { giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { codeOf, NO_FOLLOW, READ_FLAGS, whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { hasRoomForCopy } from '../../../base/disks/free-bytes.ts'
import { fileLeases, type FileLeases } from './file-leases.ts'

// Keeps what large files hold while a command runs. They are too large to be copied before each command. On Linux, a file is copied only when
// a program is about to write to it, and the program waits for that. A file that is replaced or removed can still be read while it is open.
// Elsewhere, disks can make copies that share their data with the file.

/** A file as it was when it was held. */
export type LargeFile = {
  /** Its real path then. */
  real: string
  /** Nobody can have written to it, whatever its times say. */
  isUnwritten: () => boolean
  /** Where its content can be read. Undefined if a program has changed it and there is no copy. */
  find: () => string | undefined
  letGo: () => void
}

type Held = { folder: string; real: string; users: number; was: Stats } & (Open | { copy: string })
/** Programs can write to the file only once it is `free`. */
type Open = { descriptor: number; copy?: string; state: 'leased' | 'copying' | 'free' }
/** What disks answer that can't make copies which share data, or not with a file of another disk. */
const CANNOT_CLONE = new Set(['EINVAL', 'ENOSYS', 'ENOTSUP', 'ENOTTY', 'EOPNOTSUPP', 'EXDEV'])

type Stamp = { changedAt: number; id: string; size: number }

/** Programs that the app starts, and its other work, need descriptors too. */
const MOST_FILES = 2000
/** Linux lets a program write after 45 seconds in any case. */
const COPIED_WITHIN_MS = 40_000
/** Starting a process would take longer than copying these. */
const COPIED_HERE_BYTES = 10 * 1024 * 1024

export function createLargeFiles(leases: FileLeases | undefined = fileLeases()) {
  /** Several commands can run at the same time. */
  const all = new Map<string, Held>()
  /** The numbers of disks whose copies can't share data. */
  const cannotClone = new Set<number>()
  let copies = 0
  const newCopy = (folder: string) => path.join(folder, `${Date.now()}-${++copies}`)

  function hold(file: string, folder: string): Held | undefined {
    if (all.size >= MOST_FILES) return undefined
    try {
      return leased(file, folder) ?? cloned(file, folder)
    } catch {
      return undefined // The file can't be read, so it can't be kept either.
    }
  }

  function leased(file: string, folder: string): Held | undefined {
    if (!leases) return undefined
    const descriptor = openSync(file, READ_FLAGS | NO_FOLLOW)
    const held = { descriptor, folder, real: whereIsOpen(descriptor, file), state: 'free' as const, users: 0, was: fstatSync(descriptor) }
    if (lease(held)) return held
    closeSync(descriptor)
    return undefined
  }

  function lease(held: Held & Open): boolean {
    if (leases?.take(held.descriptor, held.real)) held.state = 'leased'
    return held.state === 'leased'
  }

  function cloned(file: string, folder: string): Held | undefined {
    const was = statSync(file)
    if (cannotClone.has(was.dev)) return undefined
    const copy = newCopy(folder)
    try {
      copyFileSync(file, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE)
      giveTime(copy, was.mtimeMs)
      return { copy, folder, real: realpathSync.native(file), users: 0, was }
    } catch (error) {
      // Other errors are about this file.
      if (CANNOT_CLONE.has(codeOf(error) ?? '')) cannotClone.add(was.dev)
      return undefined
    }
  }

  /** A program waits to write to the file. */
  function copyNow(held: Held & Open): void {
    const { descriptor, folder, was } = held
    const copy = newCopy(folder)
    const end = (isDone: boolean) => {
      if (isDone) {
        giveTime(copy, was.mtimeMs)
        held.copy = copy
      } else rmSync(copy, { force: true })
      free(held)
      if (!held.users) forget(held)
    }
    held.state = 'copying'
    if (!hasRoomForCopy(folder, was.size)) return end(false)
    if (was.size <= COPIED_HERE_BYTES) return end(copyHere(descriptor, copy))
    // A process of its own, since a few programs that wait would hold up all of this one's work with files.
    spawn('/bin/cp', ['/dev/stdin', copy], { stdio: [descriptor, 'ignore', 'ignore'], timeout: COPIED_WITHIN_MS })
      .once('error', () => end(false))
      .once('exit', (code) => end(code === 0))
  }

  function free(held: Open): void {
    held.state = 'free'
    leases?.end(held.descriptor)
  }

  function forget(held: Held): void {
    if ('descriptor' in held) {
      // The end of the copy comes back here.
      if (held.state === 'copying') return
      closeSync(held.descriptor)
    }
    if (held.copy !== undefined) rmSync(held.copy, { force: true })
  }

  return {
    /** `folder` is for copies, which last until the file is let go. */
    hold(file: string, { changedAt, id, size }: Stamp, folder: string): LargeFile | undefined {
      const key = `${id} ${changedAt} ${size}`
      const held = all.get(key) ?? hold(file, folder)
      if (!held) return undefined
      // An earlier call has copied it elsewhere.
      if ('descriptor' in held && held.state === 'free' && held.copy === undefined) lease(held)
      all.set(key, held)
      held.users++
      return {
        real: held.real,
        isUnwritten: () => 'descriptor' in held && held.state === 'leased',
        find: () => held.copy ?? ('descriptor' in held && isAsItWas(held) ? pathOf(held.descriptor) : undefined),
        letGo() {
          if (--held.users) return
          all.delete(key)
          forget(held)
        },
      }
    },
    /** Lets programs write to a file, since there is another copy of it. */
    release(file: string): void {
      for (const held of all.values()) if (held.real === file && 'descriptor' in held && held.state === 'leased') free(held)
    },
    /** Copies the files to which programs wait to write. */
    look(): void {
      for (const held of all.values())
        if ('descriptor' in held && held.state === 'leased' && leases?.isAsked(held.descriptor)) copyNow(held)
    },
  }
}

function copyHere(descriptor: number, copy: string): boolean {
  try {
    copyFileSync(pathOf(descriptor), copy, constants.COPYFILE_FICLONE)
    return true
  } catch {
    return false // The disk is full or broken. The program that waits may write anyway.
  }
}

function isAsItWas({ descriptor, was }: Held & Open): boolean {
  const now = fstatSync(descriptor)
  return now.mtimeMs === was.mtimeMs && now.size === was.size
}

/** Also leads to a file that has no name any more. */
const pathOf = (descriptor: number) => `/proc/self/fd/${descriptor}`
