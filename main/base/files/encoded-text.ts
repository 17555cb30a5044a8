import { isUtf8 } from 'node:buffer'
import { lstatSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { NO_FOLLOW, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { PlainError } from '../plain-error.ts'

// Reads and changes texts that people and other programs write too, in whatever encoding.

type FileTexts = typeof import('../../../src/shared/file-text.ts')
type Decoded = ReturnType<FileTexts['decodeFileText']>

const load = createRequire(import.meta.url)
const ESCAPE = 0x1b

/** Decodes a text as the editors do. Loads the tables of other encodings only for the rare file that needs them. */
export function decodeText(bytes: Buffer, cut?: boolean): Decoded {
  // Some other encodings are valid UTF-8 too, but their texts contain one of these.
  const isPlain = isUtf8(bytes) && !bytes.includes(0) && !bytes.includes(ESCAPE)
  return isPlain ? { encoding: 'utf-8', saveable: true, text: bytes.toString() } : fileTexts().decodeFileText(bytes, cut)
}

const fileTexts = () => load('../../../src/shared/file-text.ts') as FileTexts

/** Throws if a text can't be written back without damage to its letters. Such a file has to stay as it is. */
export function assertSaveable({ saveable }: Decoded): void {
  if (!saveable) throw new PlainError('It isn’t saved as UTF-8. Open it in the program that wrote it, and save it as UTF-8.')
}

/**
 * Replaces a file's text with what `change` makes of it, in the file's own encoding. Deletes the file if that is empty, and leaves it as it
 * is if that is undefined. Returns the new text. Links have no text, because an agent could create one. Throws for a file that can't be read
 * or written back undamaged.
 */
export function changeTextNow(file: string, change: (text: string) => string | undefined, mostBytes?: number): string | undefined {
  const there = lstatSync(file, { throwIfNoEntry: false })
  if (!there || there.isSymbolicLink()) return undefined
  const decoded = decodeText(readWholeNow(file, mostBytes, READ_FLAGS | NO_FOLLOW))
  const changed = change(decoded.text)
  if (changed === undefined) return undefined
  assertSaveable(decoded)
  if (changed) replaceFileSync(file, encoded(changed, decoded), { mode: there.mode })
  else rmSync(file)
  return changed
}

function encoded(text: string, { encoding }: Decoded): string | Uint8Array {
  if (encoding === 'utf-8') return text
  const { encodeFileText, isSaveableEncoding } = fileTexts()
  return isSaveableEncoding(encoding) ? encodeFileText(text, encoding) : text
}
