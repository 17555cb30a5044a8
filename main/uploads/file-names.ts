import { lstatSync } from 'node:fs'
import path from 'node:path'
import { foldCase, isSameName } from '@tesselwick/shared/folder-names.ts'
import { entriesNow } from '../permissions/places/host-paths.ts'

/** Leaves room for an extension and a number within the 255 bytes that file systems allow. */
const MAX_FILENAME_BASE_BYTES = 180
const MAX_EXTENSION_BYTES = 50

/** Characters that paths, sync services or Windows don't allow in names. */
const REFUSED = /[\p{Cc}<>:"/\\|?*]/gu
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³])$/i

/** Returns the name for a file that the person sent. It is valid on every computer that shares the workspace. */
export function sanitizeFilename(given: string): string {
  const last = given.toWellFormed().split(/[/\\]/).at(-1) ?? ''
  const { ext, stem } = splitName(last)
  const plain = stem.replace(REFUSED, '-').replace(/\s+/g, ' ').replace(/-{2,}/g, '-')
  const kept = cutToBytes(plain, MAX_FILENAME_BASE_BYTES)
    .trim()
    .replace(/[. ]+$/, '')
  const named = /^-?$/.test(kept) ? 'file' : kept
  return `${named}${DEVICE_NAME.test(named) ? '_' : ''}${ext.replace(REFUSED, '-')}`
}

/** Returns the wanted name, or "name-1.png" and so on if that is reserved by the caller or exists in one of the folders. */
export function getUniqueFilename(folders: readonly string[], wanted: string, reserved: ReadonlySet<string> = new Set()): string {
  const { ext, stem } = splitName(wanted)
  // Some file systems treat "A.txt" and "a.txt" as the same name.
  const taken = new Set(Array.from(reserved, foldCase))
  for (let number = 0; ; number++) {
    const name = number ? `${stem}-${number}${ext}` : wanted
    const isFree = !taken.has(foldCase(name)) && folders.every((folder) => !isThere(folder, name))
    if (isFree) return name
  }
}

/** Also with an accent stored in another way, because people can't tell such names apart. */
const isThere = (folder: string, name: string) =>
  lstatSync(path.join(folder, name), { throwIfNoEntry: false }) !== undefined ||
  (/\P{ASCII}/u.test(name) && entriesNow(folder).some((other) => isSameName(other.name, name)))

/** Splits off the extension. Neither a leading dot nor the end of a sentence counts as one. */
function splitName(name: string): { stem: string; ext: string } {
  const ext = path.posix.extname(name)
  const isExtension = ext.length > 1 && !/\s/.test(ext) && Buffer.byteLength(ext) <= MAX_EXTENSION_BYTES
  return isExtension ? { stem: name.slice(0, -ext.length), ext } : { stem: name, ext: '' }
}

function cutToBytes(text: string, most: number): string {
  let bytes = 0
  let kept = ''
  for (const character of text) {
    bytes += Buffer.byteLength(character)
    if (bytes > most) break
    kept += character
  }
  return kept
}
