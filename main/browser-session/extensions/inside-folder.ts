import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'

/** The path of a file that an extension names, within the extension's folder. Undefined if it would be outside. */
export function insideFolder(folder: string, name: string): string | undefined {
  const place = path.resolve(folder, name)
  return isBelow(folder, place) ? place : undefined
}
