import { lstatSync } from 'node:fs'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { decodeToChange } from '../base/files/encoded-text.ts'

/**
 * Returns a file's text, or undefined if there is none. Links don't count, because an agent could create one, and the text from its target
 * would be written where the agent can read it. Throws if the file can't be read or written back undamaged, because it has to stay then.
 */
export function readNow(file: string): string | undefined {
  try {
    if (lstatSync(file).isSymbolicLink()) return undefined
    return textIn(readWholeNow(file))
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}

/** Returns the text in a file's bytes. Throws if it couldn't be written back undamaged. */
export const textIn = (bytes: Buffer): string => decodeToChange(bytes).text
