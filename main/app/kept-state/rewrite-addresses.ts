import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { isFilesAddress, movedFilesAddress } from '../../../src/shared/files-addresses.ts'
import { readObject, writeObject } from './kept-state-store.ts'

/**
 * Updates addresses of the Files screen in a kept file after folders have moved. Must run before a store reads the file. `where` returns a
 * path's current location. Returns lines for the log.
 */
export function rewriteAddressesIn(file: string, where: (path: string) => string, logger: Pick<Logger, 'warn'>): string[] {
  let count = 0
  const moved = (value: unknown): unknown => {
    if (typeof value === 'string') {
      if (!isFilesAddress(value)) return value
      const address = movedFilesAddress(value, (place) => (path.isAbsolute(place) ? where(place) : place))
      if (address !== value) count++
      return address
    }
    if (Array.isArray(value)) return value.map(moved)
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, moved(each)]))
  }
  const values = moved(readObject(file, logger) ?? {}) as Record<string, unknown>
  if (!count) return []
  try {
    writeObject(file, values)
    return [`wrote ${count} address(es) where they went in ${file}`]
  } catch (error) {
    return [`left ${file} as it is (${String(error)})`]
  }
}
