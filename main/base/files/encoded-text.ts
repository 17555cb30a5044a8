import { lstatSync, rmSync } from 'node:fs'
import { NO_FOLLOW, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { decodeFileText, encodeFileText, isSaveableEncoding } from '../../../src/shared/text-encodings.ts'
import { PlainError } from '../plain-error.ts'

// Changes texts that people and other programs write too, in whatever encoding.

/** Returns a text and its encoding. Throws if it couldn't be written back undamaged, because such a file has to stay as it is. */
export function decodeToChange(bytes: Uint8Array): { text: string; encode: (text: string) => Uint8Array } {
  const { encoding, saveable, text } = decodeFileText(bytes)
  if (!saveable || !isSaveableEncoding(encoding)) {
    throw new PlainError('It isn’t saved as UTF-8. Open it in the program that wrote it, and save it as UTF-8.')
  }
  return { text, encode: (changed) => encodeFileText(changed, encoding) }
}

/**
 * Replaces a file's text with what `change` makes of it, in the file's own encoding. Deletes the file if that is empty, and leaves it as it
 * is if that is undefined. Returns the new text. Links have no text, because an agent could create one. Throws for a file that can't be read
 * or written back undamaged.
 */
export function changeTextNow(file: string, change: (text: string) => string | undefined, mostBytes?: number): string | undefined {
  const there = lstatSync(file, { throwIfNoEntry: false })
  if (!there || there.isSymbolicLink()) return undefined
  const bytes = readWholeNow(file, mostBytes, READ_FLAGS | NO_FOLLOW)
  const changed = change(decodeFileText(bytes).text)
  if (changed === undefined) return undefined
  const { encode } = decodeToChange(bytes)
  if (changed) replaceOwnFileSync(file, encode(changed), { mode: there.mode })
  else rmSync(file)
  return changed
}
