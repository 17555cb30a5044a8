import { lstatSync } from 'node:fs'
import path from 'node:path'

/** Leaves room for an extension and a number below the 255 bytes that file systems allow. */
const MAX_FILENAME_BASE_BYTES = 180
const MAX_EXTENSION_BYTES = 50

/** What a path, a sync service or Windows refuses in a name. */
const REFUSED = /[\p{Cc}<>:"/\\|?*]/gu
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³])$/i

/** The name under which a file that the person sent is kept: it works on every computer that shares the workspace. */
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

/** The wanted name, or "name-1.png" and so on: the first that the caller has not reserved and that no folder has. */
export function getUniqueFilename(folders: readonly string[], wanted: string, reserved: ReadonlySet<string>): string {
  const { ext, stem } = splitName(wanted)
  // Some file systems take "A.txt" and "a.txt" for one name.
  const taken = new Set(Array.from(reserved, (name) => name.toLowerCase()))
  for (let number = 0; ; number++) {
    const name = number ? `${stem}-${number}${ext}` : wanted
    const isFree = !taken.has(name.toLowerCase()) && folders.every((folder) => !isThere(path.join(folder, name)))
    if (isFree) return name
  }
}

const isThere = (file: string) => lstatSync(file, { throwIfNoEntry: false }) !== undefined

/** A leading dot begins no extension, and neither does the end of a sentence. */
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
