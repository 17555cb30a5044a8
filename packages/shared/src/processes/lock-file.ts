import { closeSync, lstatSync, openSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { processMark, runningPid } from './running-process.ts'

/**
 * A lock file that only one process at a time can hold. It names its holder and the place where it was made, so that anyone can tell
 * whether it still counts: the lock of a process that has ended doesn't, however new it is, nor does one in a copied folder.
 */
export type HeldFile = {
  /** Removes the file, unless another process has taken it over meanwhile. */
  release(): void
}

/** How long a lock file may be empty. After that, its holder must have been killed between creating and writing it. */
const WRITTEN_WITHIN_MS = 250
const MAX_TAKEOVERS = 3

/** Takes the lock, also from a holder that has ended. Returns nothing if a live process has it; throws if the file can't be written. */
export function takeLockFile(file: string): HeldFile | undefined {
  for (let takeovers = 0; takeovers < MAX_TAKEOVERS; takeovers++) {
    const held = makeLockFile(file)
    if (held) return held
    const found = readLockFile(file)
    if (found && isHeld(found, file)) return undefined
    if (found) removeLeft(file, found)
  }
  return undefined
}

/** The id of the live process that holds the lock, which may be this one. */
export function lockHolder(file: string): number | undefined {
  const found = readLockFile(file)
  return found && holderOf(found, file)
}

type LockWait = {
  /** After this time, `run` starts without the lock, so that a launch is never blocked for good. */
  waitMs: number
  lookEveryMs: number
}

/** Runs while holding the lock, if it can be had in time. Blocks the thread while waiting. */
export function withLockFile<Answer>(file: string, wait: LockWait, run: () => Answer): Answer {
  const held = waitForLockFile(file, wait)
  try {
    return run()
  } finally {
    held?.release()
  }
}

function waitForLockFile(file: string, { waitMs, lookEveryMs }: LockWait): HeldFile | undefined {
  const deadline = performance.now() + waitMs
  for (;;) {
    try {
      const held = takeLockFile(file)
      // Don't wait if this process already holds the lock: it would wait for itself.
      if (held || lockHolder(file) === process.pid) return held
    } catch {
      // The disk is full or the folder is read-only, and waiting won't change that. On Windows, a removed file may just take a moment to
      // go.
      if (process.platform !== 'win32') return undefined
    }
    if (performance.now() >= deadline) return undefined
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, lookEveryMs)
  }
}

function makeLockFile(file: string): HeldFile | undefined {
  let descriptor: number
  try {
    descriptor = openSync(file, 'wx', 0o600)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return undefined
    throw error
  }
  const text = `${processMark()}\n${placeOf(file)}`
  try {
    writeFileSync(descriptor, text)
  } catch (error) {
    // When the disk is full, an empty lock file would block everybody.
    rmSync(file, { force: true })
    throw error
  } finally {
    closeSync(descriptor)
  }
  // Read it only after closing, because some systems set the modification time then.
  const taken = readLockFile(file)
  // A waiting process may have taken over the still empty file, assuming that this process had been killed.
  return taken?.text === text ? { release: () => letGo(file, taken) } : undefined
}

/** Releasing never throws: the work under the lock is already done. */
function letGo(file: string, taken: Found) {
  try {
    removeLeft(file, taken)
  } catch {
    // Something else has the file open, such as a virus scanner. The lock ends with this process anyway.
  }
}

type Found = { text: string; ino: number; mtimeMs: number }

/** Reads a lock file; returns nothing if it is gone or unreadable. */
function readLockFile(file: string): Found | undefined {
  try {
    const { ino, mtimeMs } = lstatSync(file)
    return { text: readFileSync(file, 'utf8'), ino, mtimeMs }
  } catch {
    // The holder has just released it, or nobody may read it. Either way there is nothing to judge.
    return undefined
  }
}

const isHeld = (found: Found, file: string) =>
  found.text ? holderOf(found, file) !== undefined : Math.abs(Date.now() - found.mtimeMs) < WRITTEN_WITHIN_MS

function holderOf({ text }: Found, file: string): number | undefined {
  const [, , place] = text.split('\n')
  return place === undefined || place === placeOf(file) ? runningPid(text) : undefined
}

/** The lock's real path, however the folder was reached. */
const placeOf = (file: string) => path.join(realpathSync.native(path.dirname(file)), path.basename(file))

/** Removes a lock only if it is still the one that was judged. The inode number alone doesn't tell, since systems reuse it at once. */
function removeLeft(file: string, judged: Found): void {
  const now = readLockFile(file)
  if (now && now.ino === judged.ino && now.mtimeMs === judged.mtimeMs && now.text === judged.text) rmSync(file, { force: true })
}
