import { readFileSync } from 'node:fs'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

/** A file's text, or nothing where there is none. Fails for one that can't be read: it must not be written over. */
export function readNow(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}
