import { lstatSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { entryExists, freeEntryName, moveEntryWhole } from './entries.ts'

// Handles two entries that need the same place.

/** Moves an entry into a folder for things that were set aside, under a free name. Returns its new path. */
export function putAside(place: string, folder: string): string {
  const aside = path.join(folder, freeEntryName(folder, path.basename(place)))
  moveEntryWhole(place, aside)
  return aside
}

/** Whether both are files with the same contents. */
export function isSameFile(one: string, other: string): boolean {
  const [first, second] = [one, other].map((place) => lstatSync(place, { throwIfNoEntry: false }))
  return !!first?.isFile() && !!second?.isFile() && first.size === second.size && readFileSync(one).equals(readFileSync(other))
}

/** Deletes a file if there is a copy of it. Returns whether it did. */
export function dropEqual(file: string, copy: string): boolean {
  if (!entryExists(file) || !isSameFile(file, copy)) return false
  rmSync(file)
  return true
}
