import { hash } from 'node:crypto'
import path from 'node:path'
import { withHandle } from '../../files/whole-lines.ts'
import { writeOnce } from '../../files/write-once.ts'

/** The entry of a chat's record folder that holds the bytes which its parts name. */
export const BLOBS_FOLDER_NAME = 'blobs'

/** Finds the blobs named in a part's serialised form. */
export const BLOB_NAMES = /\bblob-[0-9a-f]{64}\b/g
const BLOB_NAME = /^blob-[0-9a-f]{64}$/
const DERIVED_NAME = /^derived-[0-9a-f]{64}$/

export const isBlobName = (name: string) => BLOB_NAME.test(name)
export const blobsDir = (chatFolder: string) => path.join(chatFolder, BLOBS_FOLDER_NAME)

/** A blob's path in a chat's record folder. Names come from records of other computers too, so any other text is refused. */
export function blobPath(chatFolder: string, name: string): string {
  if (!isBlobName(name) && !DERIVED_NAME.test(name)) throw new Error(`${JSON.stringify(name)} is no blob's name`)
  return path.join(blobsDir(chatFolder), name)
}

/** Writes bytes beside a chat's records and answers their name, which is made from them: equal bytes share one file. */
export async function writeBlob(chatFolder: string, bytes: Uint8Array): Promise<string> {
  const name = nameOf(bytes)
  await writeOnce(blobPath(chatFolder, name), bytes)
  return name
}

/** The bytes of a blob; fails when it is not there, or is there in part only while a sync service brings it. */
export async function readBlob(chatFolder: string, name: string): Promise<Buffer> {
  const file = blobPath(chatFolder, name)
  const bytes = await withHandle(file, { ownFolder: blobsDir(chatFolder) }, (handle) => handle.readFile())
  // The bytes are not there, whatever the file holds.
  if (isBlobName(name) && nameOf(bytes) !== name)
    throw Object.assign(new Error(`${file} does not hold the bytes that it is named after`), { code: 'ENOENT' })
  return bytes
}

/** The name of what was made from a blob's bytes (a smaller picture, say); `variant` tells how it was made. */
export function derivedBlobName(source: Uint8Array, variant: string): string {
  return `derived-${hash('sha256', `${nameOf(source)} ${variant}`)}`
}

export async function writeDerivedBlob(chatFolder: string, name: string, bytes: Uint8Array): Promise<void> {
  await writeOnce(blobPath(chatFolder, name), bytes)
}

const nameOf = (bytes: Uint8Array) => `blob-${hash('sha256', bytes)}`
