import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { makeFolderInData, makeFolderInDataSync } from './data-folder.ts'
import { codeOf } from './own-file.ts'
import { readWhole, readWholeNow } from './read-whole.ts'
import { replaceOwnFile, replaceOwnFileSync } from './replace-file.ts'
import { inTurn } from './turns.ts'

export type JsonRecord = Record<string, unknown>
export type JsonRecordRead = { kind: 'read'; record: JsonRecord } | { kind: 'missing' } | { kind: 'unreadable'; cause: unknown }

/**
 * Returns the top-level fields to change, with undefined for those to remove, or nothing to leave the file alone. If there is no file,
 * `current` is empty.
 */
type JsonRecordChange = (current: JsonRecord) => JsonRecord | undefined | void

/** Reads a file that holds one JSON object; never rejects. */
export async function readJsonRecord(file: string): Promise<JsonRecordRead> {
  try {
    return readFrom((await readWhole(file)).toString())
  } catch (error) {
    return notRead(error)
  }
}

export function readJsonRecordSync(file: string): JsonRecordRead {
  try {
    return readFrom(readWholeNow(file).toString())
  } catch (error) {
    return notRead(error)
  }
}

/**
 * Changes fields of a JSON file and returns the result. Updates of the same file run one after the other. The file is replaced as a whole,
 * so readers see either the old or the new one. A file that this build can't read is never overwritten.
 */
export function updateJsonRecord(file: string, change: JsonRecordChange): Promise<JsonRecord> {
  return inTurn(path.resolve(file), () => updateNow(file, change))
}

async function updateNow(file: string, change: JsonRecordChange) {
  const current = recordOf(await readJsonRecord(file), file)
  const changed = merged(current, change(current))
  if (!changed) return current
  await makeFolderInData(path.dirname(file))
  await replaceOwnFile(file, textOf(changed))
  return changed
}

/** Like `updateJsonRecord`, but synchronous. Only for startup, when nothing else in the process writes to the file. */
export function updateJsonRecordSync(file: string, change: JsonRecordChange): JsonRecord {
  const current = recordOf(readJsonRecordSync(file), file)
  const changed = merged(current, change(current))
  if (!changed) return current
  makeFolderInDataSync(path.dirname(file))
  replaceOwnFileSync(file, textOf(changed))
  return changed
}

function readFrom(text: string): JsonRecordRead {
  const record: unknown = JSON.parse(text)
  if (isRecord(record)) return { kind: 'read', record }
  return { kind: 'unreadable', cause: new Error('It holds no JSON object') }
}

const notRead = (cause: unknown): JsonRecordRead => (codeOf(cause) === 'ENOENT' ? { kind: 'missing' } : { kind: 'unreadable', cause })

function recordOf(read: JsonRecordRead, file: string): JsonRecord {
  if (read.kind === 'unreadable') throw new Error(`${file} could not be read, so it was left as it is`, { cause: read.cause })
  return read.kind === 'read' ? read.record : {}
}

function merged(current: JsonRecord, change: JsonRecord | undefined | void): JsonRecord | undefined {
  if (!change) return undefined
  return Object.fromEntries(Object.entries({ ...current, ...change }).filter(([, value]) => value !== undefined))
}

const textOf = (record: JsonRecord) => `${JSON.stringify(record, null, 2)}\n`
