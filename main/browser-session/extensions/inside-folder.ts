import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'

/** Where a file that an extension names lies in the extension's folder; nothing for one that would lie elsewhere. */
export function insideFolder(folder: string, name: string): string | undefined {
  const place = path.resolve(folder, name)
  return isBelow(folder, place) ? place : undefined
}
