import { lstatSync, type Stats } from 'node:fs'
import { inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'

/** What is at a place, without following a link. */
export function lookAt(place: string): Stats | undefined {
  try {
    return lstatSync(inBytes(place), { throwIfNoEntry: false })
  } catch {
    // It can't be read.
    return undefined
  }
}

/** Tells a folder from any other that ever stands in its place. */
export function folderIdAt(place: string): string | undefined {
  const found = lookAt(place)
  return found?.isDirectory() ? `${found.dev}:${found.ino}@${found.birthtimeMs}` : undefined
}
