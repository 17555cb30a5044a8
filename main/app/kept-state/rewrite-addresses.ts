import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { movedFilesAddress } from '../../../src/shared/files-addresses.ts'
import { BEGUN_COMMENTS_KEY, FOLDER_LOOKS_KEY, memberOfKey, STAGED_ASKS_KEY, type KeptValues } from '../../../src/shared/kept-files.ts'
import { movedAddress } from '../../base/files/moves/moved-path.ts'
import { readObject, writeObject } from './kept-state-store.ts'

/** Returns a path's current location. */
type Where = (path: string) => string

/**
 * Returns what a kept file holds after files and folders have moved: with new addresses of the Files screen and of pages, and with the looks of folders
 * and the person's asks under their new paths. Unchanged values stay the same objects.
 */
export function movedValues(values: KeptValues, where: Where): KeptValues {
  const whereIfPath: Where = (place) => (path.isAbsolute(place) ? where(place) : place)
  const moved = (value: unknown): unknown => {
    if (typeof value === 'string') return movedFilesAddress(movedAddress(value, whereIfPath), whereIfPath)
    if (Array.isArray(value)) return value.map(moved)
    if (!isRecord(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, moved(each)]))
  }
  const movedLooks = (looks: unknown) =>
    isRecord(looks) ? Object.fromEntries(Object.entries(looks).map(([folder, look]) => [whereIfPath(folder), look])) : looks
  const movedAsk = (ask: unknown) => (isRecord(ask) && typeof ask.path === 'string' ? { ...ask, path: whereIfPath(ask.path) } : ask)
  const movedEntry = (key: string, value: unknown) => {
    if (key === FOLDER_LOOKS_KEY) return movedLooks(value)
    const isAsk = [STAGED_ASKS_KEY, BEGUN_COMMENTS_KEY].some((asks) => memberOfKey(asks, key) !== undefined)
    return isAsk ? movedAsk(value) : moved(value)
  }
  const entries = Object.entries(values).map(([key, value]) => {
    const now = movedEntry(key, value)
    return [key, isDeepStrictEqual(now, value) ? value : now] as const
  })
  return Object.fromEntries(entries)
}

/** Updates a kept file after folders have moved. Must run before a store reads the file. Returns lines for the log. */
export function rewriteAddressesIn(file: string, where: Where, logger: Pick<Logger, 'warn'>): string[] {
  const before = readObject(file, logger) ?? {}
  const values = movedValues(before, where)
  const count = Object.keys(values).filter((key) => values[key] !== before[key]).length
  if (!count) return []
  try {
    writeObject(file, values)
    return [`wrote ${count} value(s) with the new paths in ${file}`]
  } catch (error) {
    return [`left ${file} as it is (${String(error)})`]
  }
}
