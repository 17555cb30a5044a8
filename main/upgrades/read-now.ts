import { lstatSync } from 'node:fs'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'

/**
 * Returns a file's text, or undefined if there is none. Links don't count, because an agent could create one, and the text from its target
 * would be written where the agent can read it. Throws if the file can't be read, because it must not be overwritten then.
 */
export function readNow(file: string): string | undefined {
  try {
    return lstatSync(file).isSymbolicLink() ? undefined : readWholeNow(file).toString()
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}
