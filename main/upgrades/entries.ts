import { lstatSync, readdirSync, rmSync, type Dirent } from 'node:fs'
import path from 'node:path'
import { temporaryCopyOf, moveEntrySync } from './move-entries.ts'

// File helpers for the upgrades. None of them follows links.

/** Whether anything exists at the path, including a link. */
export const entryExists = (place: string): boolean => lstatSync(place, { throwIfNoEntry: false }) !== undefined

/** Whether the path is a real folder and not a link. */
export const isDirectorySync = (place: string): boolean => lstatSync(place, { throwIfNoEntry: false })?.isDirectory() ?? false

/** Whether every step of this path below the folder is a real folder. */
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

export const readEntries = (folder: string): string[] => listed(folder).map(({ name }) => name)
/** Returns the names of the real folders in the folder. */
export const readDirs = (folder: string): string[] =>
  listed(folder)
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name)

/** Returns the names of the plain files in the folder. */
export const readFiles = (folder: string): string[] =>
  listed(folder)
    .filter((entry) => entry.isFile())
    .map(({ name }) => name)

export const readLinks = (folder: string): string[] =>
  listed(folder)
    .filter((entry) => entry.isSymbolicLink())
    .map(({ name }) => name)

/** Returns the name itself, or a numbered one such as "image 2.png" if it is taken. Names that differ only in case count as the same. */
export const freeEntryName = (folder: string, name: string): string => freeNameAmong(takenNamesIn(folder), name)

/** Like `freeEntryName`, for a folder, where the number always goes at the end. */
export const freeFolderName = (folder: string, name: string): string => numbered(takenNamesIn(folder), name, '')

export const takenNamesIn = (folder: string): Set<string> => new Set(readEntries(folder).map((entry) => entry.toLowerCase()))

/** Like `freeEntryName`, if the names in the folder are already known. */
export function freeNameAmong(taken: ReadonlySet<string>, name: string): string {
  const { ext, name: stem } = path.parse(name)
  return numbered(taken, stem, ext)
}

function numbered(taken: ReadonlySet<string>, stem: string, ext: string): string {
  let free = `${stem}${ext}`
  for (let number = 2; taken.has(free.toLowerCase()); number++) free = `${stem} ${number}${ext}`
  return free
}

/** Moves a file or folder as a whole to a free place. On another disk, the source is deleted after its copy has been checked. */
export function moveEntryWhole(source: string, target: string): void {
  const aside = `${temporaryCopyOf(source)}.gone`
  if (moveEntrySync(source, target, aside)) rmSync(aside, { recursive: true, force: true })
}

/** Moves the source if it exists and the target is free. Returns whether it did. */
export function moveIfMissingTarget(source: string, target: string): boolean {
  if (!entryExists(source) || entryExists(target)) return false
  moveEntryWhole(source, target)
  return true
}
