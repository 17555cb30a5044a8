import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { syncDirectoryNow } from '@tesselwick/workspace/lib/files/write-once.ts'

/**
 * Replaces a small file completely, so that after a crash it holds either the old text or the new one. Only the person can read the file.
 * If it can't be written, throws and keeps the old text. With `setAside`, the old file is kept under that name.
 */
export function writeWholeFile(file: string, text: string, setAside?: string): void {
  const folder = path.dirname(file)
  mkdirSync(folder, { recursive: true })
  replaceOwnFileSync(file, text, { mode: 0o600, setAside })
  syncDirectoryNow(folder)
}
