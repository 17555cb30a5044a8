import { lstatSync, readdirSync, rmSync, type Dirent } from 'node:fs'
import path from 'node:path'
import { arrivingAt, moveEntrySync } from './move-entries.ts'

// What steps of the upgrades ask of folders. Nothing here follows a link.

/** Whether anything is at the path, a link included. */
export const entryExists = (place: string): boolean => lstatSync(place, { throwIfNoEntry: false }) !== undefined

/** Whether a real folder is at the path. */
export const isDirectorySync = (place: string): boolean => lstatSync(place, { throwIfNoEntry: false })?.isDirectory() ?? false

/** Whether the path of those names below the folder is a real folder at every step. */
export function isFolderBelow(folder: string, names: readonly string[]): boolean {
  let place = folder
  return names.every((name) => isDirectorySync((place = path.join(place, name))))
}

function listed(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** The names in the folder, or none where it can't be listed. */
export const readEntries = (folder: string): string[] => listed(folder).map(({ name }) => name)
/** The names of the real folders in the folder. */
export const readDirs = (folder: string): string[] =>
  listed(folder)
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name)

/** The names of the plain files in the folder. */
export const readFiles = (folder: string): string[] =>
  listed(folder)
    .filter((entry) => entry.isFile())
    .map(({ name }) => name)

/** The names of the links in the folder. */
export const readLinks = (folder: string): string[] =>
  listed(folder)
    .filter((entry) => entry.isSymbolicLink())
    .map(({ name }) => name)

/** The name itself, or numbered ("image 2.png") where the folder holds it already. Names that differ by case alone count as one. */
export const freeEntryName = (folder: string, name: string): string => freeNameAmong(takenNamesIn(folder), name)

/** The same for a folder, whose name has no extension: the number follows all of it. */
export const freeFolderName = (folder: string, name: string): string => numbered(takenNamesIn(folder), name, '')

export const takenNamesIn = (folder: string): Set<string> => new Set(readEntries(folder).map((entry) => entry.toLowerCase()))

/** The same, where the names in a folder are known already. */
export function freeNameAmong(taken: ReadonlySet<string>, name: string): string {
  const { ext, name: stem } = path.parse(name)
  return numbered(taken, stem, ext)
}

function numbered(taken: ReadonlySet<string>, stem: string, ext: string): string {
  let free = `${stem}${ext}`
  for (let number = 2; taken.has(free.toLowerCase()); number++) free = `${stem} ${number}${ext}`
  return free
}

/** Moves a file or folder whole to a place that nothing holds, also to another disk: the source goes once its copy was checked. */
export function moveEntryWhole(source: string, target: string): void {
  const aside = `${arrivingAt(source)}.gone`
  if (moveEntrySync(source, target, aside)) rmSync(aside, { recursive: true, force: true })
}

/** Moves the source where it is there and its target is free. Answers whether it did. */
export function moveIfMissingTarget(source: string, target: string): boolean {
  if (!entryExists(source) || entryExists(target)) return false
  moveEntryWhole(source, target)
  return true
}
