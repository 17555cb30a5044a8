import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import { isBlobName } from '../format/blobs.ts'
import { mapObjects, type ObjectChange } from './map-objects.ts'

/** For bytes that nobody gave a type. */
export const UNKNOWN_MEDIA_TYPE = 'application/octet-stream'

type SaveBlob = (bytes: Buffer, mediaType: string) => Promise<string>
export type LoadBlob = (name: string) => Promise<Uint8Array>

/** The part with the bytes that its output carries saved as blobs, each leaving its name. */
export function partToRecord(part: SessionMessagePart, save: SaveBlob): Promise<SessionMessagePart> {
  return withOutput(part, (object) => {
    const { base64Data, ...rest } = object
    if (typeof base64Data !== 'string' || 'blob' in rest || 'bytes' in rest || 'mediaType' in rest) return object
    const bytes = Buffer.from(base64Data, 'base64')
    // Spelled any other way, the text could not be given back as it was.
    if (bytes.toString('base64') !== base64Data) return object
    const mediaType = typeof rest.mimeType === 'string' ? rest.mimeType : UNKNOWN_MEDIA_TYPE
    return save(bytes, mediaType).then((blob) => ({ ...rest, blob, mediaType, bytes: bytes.length }))
  })
}

/** The part with the blobs that its output names read back into it. Rejects when one can't be loaded. */
export function partFromRecord(part: SessionMessagePart, load: LoadBlob): Promise<SessionMessagePart> {
  return withOutput(part, (object) => {
    const { blob, bytes, mediaType, ...rest } = object
    const isReference = typeof blob === 'string' && isBlobName(blob) && typeof bytes === 'number' && typeof mediaType === 'string'
    if (!isReference || 'base64Data' in rest) return object
    return load(blob).then((loaded) => ({ ...rest, base64Data: Buffer.from(loaded).toString('base64') }))
  })
}

/** The part with a change made to every object of its output; the same part where nothing changed. */
async function withOutput(part: SessionMessagePart, change: ObjectChange): Promise<SessionMessagePart> {
  if (!isToolPart(part) || part.output === undefined) return part
  const output = await mapObjects(part.output, change)
  return output === part.output ? part : { ...part, output }
}
