import { isPlainObject } from '@tesselwick/shared/is-record.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import { isBlobName } from '../format/blobs.ts'

/** The media type for bytes of unknown type. */
export const UNKNOWN_MEDIA_TYPE = 'application/octet-stream'

type SaveBlob = (bytes: Buffer, mediaType: string) => Promise<string>
export type LoadBlob = (name: string) => Promise<Uint8Array>

/** Saves the bytes in a part's output as blobs, and replaces them with the blobs' names. */
export function partToRecord(part: SessionMessagePart, save: SaveBlob): Promise<SessionMessagePart> {
  return withOutput(part, (object) => {
    const { base64Data, ...rest } = object
    if (typeof base64Data !== 'string' || 'blob' in rest || 'bytes' in rest || 'mediaType' in rest) return object
    const bytes = Buffer.from(base64Data, 'base64')
    // Only move the text to a blob if exactly the same text can be restored.
    if (bytes.toString('base64') !== base64Data) return object
    const mediaType = typeof rest.mimeType === 'string' ? rest.mimeType : UNKNOWN_MEDIA_TYPE
    return save(bytes, mediaType).then((blob) => ({ ...rest, blob, mediaType, bytes: bytes.length }))
  })
}

/** Puts the bytes of blobs back into a part's output. Rejects if one can't be loaded. */
export function partFromRecord(part: SessionMessagePart, load: LoadBlob): Promise<SessionMessagePart> {
  return withOutput(part, (object) => {
    const { blob, bytes, mediaType, ...rest } = object
    const isReference = typeof blob === 'string' && isBlobName(blob) && typeof bytes === 'number' && typeof mediaType === 'string'
    if (!isReference || 'base64Data' in rest) return object
    return load(blob).then((loaded) => ({ ...rest, base64Data: Buffer.from(loaded).toString('base64') }))
  })
}

/** Applies a change to every object in a part's output. Returns the same part if nothing changed. */
async function withOutput(part: SessionMessagePart, change: ObjectChange): Promise<SessionMessagePart> {
  if (!isToolPart(part) || part.output === undefined) return part
  const output = await mapObjects(part.output, change)
  return output === part.output ? part : { ...part, output }
}

type ObjectChange = (object: Record<string, unknown>) => unknown

/** Applies `change` to every object in a value, the innermost first, but not to lists. Returns the original value if nothing changed. */
export async function mapObjects(value: unknown, change: ObjectChange): Promise<unknown> {
  return walk(value, change)
}

/** Only returns a promise if `change` did, because most values need no waiting and some are large. */
function walk(value: unknown, change: ObjectChange): unknown {
  if (Array.isArray(value)) {
    return then(all(value.map((item) => walk(item, change))), (items) => (isSame(items, value) ? value : items))
  }
  if (!isPlainObject(value)) return value
  const before = Object.values(value)
  return then(all(before.map((member) => walk(member, change))), (members) => {
    const names = Object.keys(value)
    return change(isSame(members, before) ? value : Object.fromEntries(members.map((member, index) => [names[index], member])))
  })
}

const all = (values: unknown[]): unknown[] | Promise<unknown[]> =>
  values.some((value) => value instanceof Promise) ? Promise.all(values) : values

const then = (values: unknown[] | Promise<unknown[]>, next: (values: unknown[]) => unknown) =>
  values instanceof Promise ? values.then(next) : next(values)

const isSame = (one: unknown[], other: unknown[]) => one.every((value, index) => Object.is(value, other[index]))
