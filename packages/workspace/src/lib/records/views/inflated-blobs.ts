import { codeOf } from '../../files/own-file.ts'
import { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import { partFromRecord, type LoadBlob } from '../parts/part-blobs.ts'

/** The most memory for recently used blobs, for all chats together. */
export const INFLATED_BYTES = 64 * 1024 * 1024

export const MISSING_BLOB_ERROR_TEXT = "The file this call returned is no longer in the chat's records."
export const UNREADABLE_BLOB_ERROR_TEXT = "The file this call returned can't be read from the chat's records."

/** The recently used blobs, the least recently used first. */
export const inflatedBlobs = new Map<string, Uint8Array>()

/** Loads the bytes in a part's output. If a blob is missing or can't be read, only its call is shown as failed. */
export async function inflated(part: SessionMessagePart, load: LoadBlob): Promise<SessionMessagePart> {
  try {
    return await partFromRecord(part, load)
  } catch (error) {
    const code = codeOf(error)
    if (!isToolPart(part) || code === undefined) throw error
    const { output: _, ...call } = part
    const errorText = code === 'ENOENT' ? MISSING_BLOB_ERROR_TEXT : UNREADABLE_BLOB_ERROR_TEXT
    return SessionMessagePart.coerce({ ...call, state: 'output-error', errorText })
  }
}

/** Adds a cache to a loader, shared by all chats. This is safe because a blob's name is the hash of its bytes. */
export function cachedLoad(load: LoadBlob): LoadBlob {
  return async (name) => {
    const held = inflatedBlobs.get(name)
    if (held) {
      keep(name, held)
      return held
    }
    const bytes = await load(name)
    keep(name, bytes)
    dropOldest(name)
    return bytes
  }
}

function keep(name: string, bytes: Uint8Array) {
  inflatedBlobs.delete(name)
  inflatedBlobs.set(name, bytes)
}

function dropOldest(loaded: string) {
  let total = 0
  for (const { byteLength } of inflatedBlobs.values()) total += byteLength
  for (const [name, { byteLength }] of inflatedBlobs) {
    if (total <= INFLATED_BYTES || name === loaded) return
    inflatedBlobs.delete(name)
    total -= byteLength
  }
}
