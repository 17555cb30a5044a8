import { lstatSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { PRIVATE_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isDirectorySync } from '../entries.ts'
import { SETTINGS_FILE_NAME } from '../old-names.ts'

// Reads drafts of the first betas. Each is a folder named by the draft's id, with its text, its record and pasted files.

/** Strict, because the id names a folder but is read from files that anybody may have written. */
export const isDraftId = (id: unknown): id is string => typeof id === 'string' && /^\w[\w-]{0,127}$/.test(id)

export const betaRecordFile = (folder: string): string => path.join(folder, PRIVATE_FOLDER_NAME, SETTINGS_FILE_NAME)

export type BetaRecord = { createdAt?: unknown; updatedAt?: unknown; topicId?: unknown; attached?: unknown }

/** Returns the record if the folder is such a draft, or nothing otherwise. Throws if the record can't be read. */
export function readBetaRecord(folder: string): BetaRecord | undefined {
  const file = betaRecordFile(folder)
  // Refuse a link, which could lead to another record. The record is deleted after it has been read.
  if (!isDirectorySync(path.dirname(file)) || !isPlainFile(file)) return undefined
  const read = readJsonRecordSync(file)
  if (read.kind === 'unreadable') throw new Error(`${file} can't be read`, { cause: read.cause })
  return read.kind === 'read' ? read.record : undefined
}

export const isPlainFile = (place: string): boolean => {
  try {
    return lstatSync(place, { throwIfNoEntry: false })?.isFile() ?? false
  } catch {
    return false
  }
}

export type Attached = { kind: 'file' | 'folder'; path: string; fields: Record<string, unknown> }

/** Returns a draft's attachments as listed in its record. */
export function attachedOf(value: unknown): Attached[] {
  return (Array.isArray(value) ? value : []).flatMap((item: unknown) => {
    if (typeof item !== 'object' || item === null || !('path' in item) || typeof item.path !== 'string') return []
    const fields = item as Record<string, unknown>
    return [{ kind: fields.kind === 'folder' ? 'folder' : 'file', path: item.path, fields }]
  })
}

/** Parses a time as earlier versions wrote it, either as text or in milliseconds. */
export function momentOf(value: unknown): Date | undefined {
  const moment = typeof value === 'number' || typeof value === 'string' ? new Date(value) : undefined
  return moment && !Number.isNaN(moment.getTime()) ? moment : undefined
}
