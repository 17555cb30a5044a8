import { lstatSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { PRIVATE_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isDirectorySync } from '../entries.ts'
import { SETTINGS_FILE_NAME } from '../old-names.ts'

// A draft of the first betas: a folder named by the draft's id, with its words, its record, and what was pasted into it.

/** It names a folder, and is read from files that anybody may have written. */
export const isDraftId = (id: unknown): id is string => typeof id === 'string' && /^\w[\w-]{0,127}$/.test(id)

export const betaRecordFile = (folder: string): string => path.join(folder, PRIVATE_FOLDER_NAME, SETTINGS_FILE_NAME)

export type BetaRecord = { createdAt?: unknown; updatedAt?: unknown; topicId?: unknown; attached?: unknown }

/** The record of a folder that is such a draft, or nothing. One that can't be read throws. */
export function readBetaRecord(folder: string): BetaRecord | undefined {
  const file = betaRecordFile(folder)
  // A link in its place could lead to another record, which goes once this one was read.
  if (!isDirectorySync(path.dirname(file)) || !isPlainFile(file)) return undefined
  const read = readJsonRecordSync(file)
  if (read.kind === 'unreadable') throw new Error(`${file} can't be read`, { cause: read.cause })
  return read.kind === 'read' ? read.record : undefined
}

export const isPlainFile = (place: string): boolean => {
  try {
    return lstatSync(place, { throwIfNoEntry: false })?.isFile() ?? false
  } catch {
    // Below something that is no folder.
    return false
  }
}

export type Attached = { kind: 'file' | 'folder'; path: string; fields: Record<string, unknown> }

/** What went with a draft, as its record lists it. */
export function attachedOf(value: unknown): Attached[] {
  return (Array.isArray(value) ? value : []).flatMap((item: unknown) => {
    if (typeof item !== 'object' || item === null || !('path' in item) || typeof item.path !== 'string') return []
    const fields = item as Record<string, unknown>
    return [{ kind: fields.kind === 'folder' ? 'folder' : 'file', path: item.path, fields }]
  })
}

/** A moment as earlier versions wrote it: as text or in milliseconds. */
export function momentOf(value: unknown): Date | undefined {
  const moment = typeof value === 'number' || typeof value === 'string' ? new Date(value) : undefined
  return moment && !Number.isNaN(moment.getTime()) ? moment : undefined
}
