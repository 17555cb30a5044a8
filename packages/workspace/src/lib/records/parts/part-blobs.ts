import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import { isBlobName } from '../format/blobs.ts'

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

type ObjectChange = (object: Record<string, unknown>) => unknown

/**
 * The value with `change` applied to every object in it, innermost first; never to a list. Where
 * nothing changes, the answer is the very value that was given.
 */
export async function mapObjects(value: unknown, change: ObjectChange): Promise<unknown> {
  return walk(value, change)
}

/** Answers a promise only where `change` did: most values hold nothing to wait for, and some are large. */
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

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}
