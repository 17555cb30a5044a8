import { hash } from 'node:crypto'
import path from 'node:path'
import { withHandle } from '../../files/whole-lines.ts'
import { writeOnce } from '../../files/write-once.ts'

/** The folder in a chat's record folder with the files that its parts refer to. */
export const BLOBS_FOLDER_NAME = 'blobs'

/** Finds the names of blobs in a part's JSON. */
export const BLOB_NAMES = /\bblob-[0-9a-f]{64}\b/g
const BLOB_NAME = /^blob-[0-9a-f]{64}$/
const DERIVED_NAME = /^derived-[0-9a-f]{64}$/

export const isBlobName = (name: string) => BLOB_NAME.test(name)
export const blobsDir = (chatFolder: string) => path.join(chatFolder, BLOBS_FOLDER_NAME)

/**
 * The path of a blob in a chat's record folder. Throws if this isn't a blob's name, because names also come from other computers' records.
 */
export function blobPath(chatFolder: string, name: string): string {
  if (!isBlobName(name) && !DERIVED_NAME.test(name)) throw new Error(`${JSON.stringify(name)} is no blob's name`)
  return path.join(blobsDir(chatFolder), name)
}

/** Saves bytes beside a chat's records. Returns their name, which is their hash, so that equal bytes share one file. */
export async function writeBlob(chatFolder: string, bytes: Uint8Array): Promise<string> {
  const name = nameOf(bytes)
  await writeOnce(blobPath(chatFolder, name), bytes, { repairs: true })
  return name
}

/** Reads a blob. Rejects if it is missing or a sync service has only downloaded part of it. */
export async function readBlob(chatFolder: string, name: string): Promise<Buffer> {
  const file = blobPath(chatFolder, name)
  const bytes = await withHandle(file, { ownFolder: blobsDir(chatFolder) }, (handle) => handle.readFile())
  if (isBlobName(name) && nameOf(bytes) !== name)
    throw Object.assign(new Error(`${file} does not hold the bytes that it is named after`), { code: 'ENOENT' })
  return bytes
}

/** The name for something made from a blob, such as a smaller picture. `variant` says how it was made. */
export function derivedBlobName(source: Uint8Array, variant: string): string {
  return `derived-${hash('sha256', `${nameOf(source)} ${variant}`)}`
}

export async function writeDerivedBlob(chatFolder: string, name: string, bytes: Uint8Array): Promise<void> {
  await writeOnce(blobPath(chatFolder, name), bytes)
}

const nameOf = (bytes: Uint8Array) => `blob-${hash('sha256', bytes)}`
