import { lstatSync, statSync } from 'node:fs'
import path from 'node:path'
import { readDeviceNameSync } from '@tesselwick/workspace/lib/files/device-file.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { writeDraftFile } from './draft-file.ts'
import {
  draftFilesIn,
  draftFolderItemAt,
  draftFolderItems,
  loneFoldersIn,
  makeDraftFolder,
  ownsDraftFolder,
  pastedIntoOthers,
  type FoundDraftFile,
} from './draft-folders.ts'
import { deleteDraftFile, placesOfDraft } from './throw-away.ts'

/**
 * All that the drafts' store does on a disk. Any of it can take for ever if the disk gives no answer, so the main process lets a thread do it
 * (`draft-disk.ts`). Inputs and results are therefore plain values.
 */
const DRAFT_WORK = {
  isThere: (place: string): boolean => statSync(place, { throwIfNoEntry: false }) !== undefined,
  filesIn: draftFilesIn,
  loneFoldersIn: (root: string) =>
    loneFoldersIn(root).map((dir) => ({ dir, changedAt: statSync(dir, { throwIfNoEntry: false })?.ctimeMs ?? Infinity })),
  readFile,
  items: draftFolderItems,
  itemAt: draftFolderItemAt,
  ownsFolder: ownsDraftFolder,
  pastedIntoOthers,
  freeNameIn,
  write: writeDraftFile,
  makeFolder: makeDraftFolder,
  deleteFile: deleteDraftFile,
  placesOf: placesOfDraft,
  computerName: readDeviceNameSync,
}

export type DraftWork = typeof DRAFT_WORK

export const workOnDrafts = (name: keyof DraftWork, input: readonly unknown[]): unknown =>
  (DRAFT_WORK[name] as (...input: readonly unknown[]) => unknown)(...input)

type ReadFile = {
  /** Changes with the file and its folder. */
  stamp: string
  changedAt: Date
  /** When the file or its folder last changed. */
  lastChange: number
  /** Missing if the stamp is the known one. */
  text?: string
}

/** Returns nothing if the file is gone, or if another program has locked it. */
function readFile({ dir, file }: FoundDraftFile, knownStamp?: string): ReadFile | undefined {
  try {
    const stats = [statSync(file), statSync(dir)]
    const stamp = stats.map(({ ino, mtimeMs, size }) => `${ino} ${mtimeMs} ${size}`).join()
    const read = { stamp, changedAt: stats[0].mtime, lastChange: Math.max(...stats.map(({ mtimeMs }) => mtimeMs)) }
    return stamp === knownStamp ? read : { ...read, text: readWholeNow(file).toString() }
  } catch {
    return undefined
  }
}

/** Returns a free name for a new file in a folder: the wanted one, or "name 2.png" and so on. `taken` are files that are yet to be written. */
function freeNameIn(folder: string, name: string, taken: readonly string[]): string {
  const { name: stem, ext } = path.parse(name)
  for (let number = 1; ; number++) {
    const free = number === 1 ? name : `${stem} ${number}${ext}`
    const file = path.join(folder, free)
    if (!taken.includes(file) && !lstatSync(file, { throwIfNoEntry: false })) return free
  }
}
