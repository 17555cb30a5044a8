import { closeSync, lstatSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'

/** A file that one process at a time can make. */
export type HeldFile = {
  /** Removes the file, unless another process has taken it over meanwhile. */
  release(): void
}

/** Takes the file by making it; nothing when it is there already. Throws for any other failure. */
export function takeLockFile(file: string, text: string): HeldFile | undefined {
  let descriptor: number
  try {
    descriptor = openSync(file, 'wx', 0o600)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return undefined
    throw error
  }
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
  return { release: () => taken && removeLeftLock(file, taken) }
}

export type LockFileState = { text: string; ino: number; mtimeMs: number }

/** What a lock file holds, or nothing when it is gone or cannot be read. */
export function readLockFile(file: string): LockFileState | undefined {
  try {
    const { ino, mtimeMs } = lstatSync(file)
    return { text: readFileSync(file, 'utf8'), ino, mtimeMs }
  } catch {
    // Its holder let go in this moment, or never let anybody read it: either way there is nothing to judge it by.
    return undefined
  }
}

/** Removes a lock, but only while it is still the one that was judged: the system gives file numbers out again at once. */
export function removeLeftLock(file: string, judged: LockFileState): void {
  const now = readLockFile(file)
  if (now && now.ino === judged.ino && now.mtimeMs === judged.mtimeMs && now.text === judged.text) rmSync(file, { force: true })
}

/** The launch has nothing else to do meanwhile, and must not go on. */
export const sleepSync = (ms: number) => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
