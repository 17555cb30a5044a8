import { lstatSync, readFileSync } from 'node:fs'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

/**
 * A file's text, or nothing where there is none. A link is none: an agent can make one, and could read what is written anew from
 * where it leads. Fails for a file that can't be read: it must not be written over.
 */
export function readNow(file: string): string | undefined {
  try {
    return lstatSync(file).isSymbolicLink() ? undefined : readFileSync(file, 'utf8')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}
