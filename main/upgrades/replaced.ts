import { lstatSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { entryExists, freeEntryName, moveEntryWhole } from './entries.ts'

// What becomes of two entries that want one place.

/** Moves an entry into a folder of things that were put aside, under a free name. Answers where it is now. */
export function putAside(place: string, folder: string): string {
  const aside = path.join(folder, freeEntryName(folder, path.basename(place)))
  moveEntryWhole(place, aside)
  return aside
}

/** Whether both are files that hold the same. */
export function isSameFile(one: string, other: string): boolean {
  const [first, second] = [one, other].map((place) => lstatSync(place, { throwIfNoEntry: false }))
  return !!first?.isFile() && !!second?.isFile() && first.size === second.size && readFileSync(one).equals(readFileSync(other))
}

/** Removes a file of which there is a copy. Answers whether it did. */
export function dropEqual(file: string, copy: string): boolean {
  if (!entryExists(file) || !isSameFile(file, copy)) return false
  rmSync(file)
  return true
}
