import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** How often a rename is tried that another program refuses by holding the file, and the pause between. */
const RENAME_TRIES = 10
const RENAME_PAUSE_MS = 20

/**
 * Replaces a small file whole: after a crash at any moment it holds the old text or the new one.
 * Only the person may read it. Throws when it cannot be written; the old text then still stands.
 * With `setAside`, the old file goes on under that name.
 */
export function writeWholeFile(file: string, text: string, setAside?: string): void {
  const folder = path.dirname(file)
  // Sync services skip names of this form.
  const temporary = path.join(folder, `.~${path.basename(file)}.${process.pid}.tmp`)
  mkdirSync(folder, { recursive: true })
  try {
    const handle = openSync(temporary, 'w', 0o600)
    try {
      writeFileSync(handle, text)
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
    if (setAside) renameOver(file, setAside)
    renameOver(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
  if (process.platform === 'win32') return
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

function renameOver(from: string, to: string) {
  for (let tries = 1; ; tries++) {
    try {
      return renameSync(from, to)
    } catch (error) {
      // On Windows a virus scanner or a reader may hold the file for a moment.
      if (process.platform !== 'win32' || tries === RENAME_TRIES) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RENAME_PAUSE_MS)
    }
  }
}
