import { closeSync, lstatSync, openSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { processMark, runningPid } from './running-process.ts'

/**
 * A file that one process at a time can make. It names its holder and the place where it was made, so whoever finds it can tell
 * whether it still holds: the lock of a process that ended does not, however young it is, nor does one in a copied folder.
 */
export type HeldFile = {
  /** Removes the file, unless another process has taken it over meanwhile. */
  release(): void
}

/** Between making the file and writing into it, its holder may have been killed. */
const WRITTEN_WITHIN_MS = 250
const MAX_TAKEOVERS = 3

/** Takes the file, also from a holder that has ended. Nothing when a live process has it; throws when it cannot be written. */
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

/** The live process that has the file, this one included. */
export function lockHolder(file: string): number | undefined {
  const found = readLockFile(file)
  return found && holderOf(found, file)
}

type LockWait = {
  /** Past it, `run` goes ahead without the lock: a launch is never held up for good. */
  waitMs: number
  lookEveryMs: number
}

/** Runs with the file taken, for as long as that can be had. The thread stands still while it waits. */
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
      // Nobody waits for itself.
      if (held || lockHolder(file) === process.pid) return held
    } catch {
      // The disk is full, or the folder may only be read, which no waiting changes. Windows lets go of a removed file late.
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
    // On a full disk an empty file would hold everybody up.
    rmSync(file, { force: true })
    throw error
  } finally {
    closeSync(descriptor)
  }
  // Only now: some systems note the time of the last write when the file is closed.
  const taken = readLockFile(file)
  // Whoever waited may have taken this process for one that was killed before it wrote.
  return taken?.text === text ? { release: () => letGo(file, taken) } : undefined
}

/** What was done under the lock is done, whatever becomes of its file. */
function letGo(file: string, taken: Found) {
  try {
    removeLeft(file, taken)
  } catch {
    // A virus scanner holds it, say. It holds nobody up for longer than this process lives.
  }
}

type Found = { text: string; ino: number; mtimeMs: number }

/** What a lock file holds, or nothing when it is gone or cannot be read. */
function readLockFile(file: string): Found | undefined {
  try {
    const { ino, mtimeMs } = lstatSync(file)
    return { text: readFileSync(file, 'utf8'), ino, mtimeMs }
  } catch {
    // Its holder let go in this moment, or never let anybody read it: either way there is nothing to judge it by.
    return undefined
  }
}

const isHeld = (found: Found, file: string) =>
  found.text ? holderOf(found, file) !== undefined : Math.abs(Date.now() - found.mtimeMs) < WRITTEN_WITHIN_MS

function holderOf({ text }: Found, file: string): number | undefined {
  const [, , place] = text.split('\n')
  return place === undefined || place === placeOf(file) ? runningPid(text) : undefined
}

/** By whatever name the folder is reached. */
const placeOf = (file: string) => path.join(realpathSync.native(path.dirname(file)), path.basename(file))

/** Removes a lock, but only while it is still the one that was judged: the system gives file numbers out again at once. */
function removeLeft(file: string, judged: Found): void {
  const now = readLockFile(file)
  if (now && now.ino === judged.ino && now.mtimeMs === judged.mtimeMs && now.text === judged.text) rmSync(file, { force: true })
}
