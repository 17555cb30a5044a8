import { closeSync, fsyncSync, mkdirSync, openSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'

/**
 * Replaces a small file whole: after a crash at any moment it holds the old text or the new one.
 * Only the person may read it. Throws when it cannot be written; the old text then still stands.
 * With `setAside`, the old file goes on under that name.
 */
export function writeWholeFile(file: string, text: string, setAside?: string): void {
  const folder = path.dirname(file)
  mkdirSync(folder, { recursive: true })
  replaceFileSync(file, text, { mode: 0o600, setAside })
  if (process.platform === 'win32') return
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}
