import { createHash } from 'node:crypto'
import { existsSync, lstatSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { nameVariants } from '@tesselwick/shared/name-variants.ts'
import { makeFolderInDataSync } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { withReserveSync } from '@tesselwick/workspace/lib/files/reserve.ts'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DraftPath } from '../../src/shared/drafts.ts'
import { mkdirSync, readdirSync, rmdirSync } from '../base/files/own-data.ts'
import { contextEntryOf } from './context-lines.ts'
import { DRAFT_FILE_NAME, isDraftFileName, readDraftFile, writeDraftFile, type DraftFile } from './draft-file.ts'

// Each draft has its own folder, which also holds its attachments. The folder's name has no meaning: a draft is identified by the id in its
// file.

export type FoundDraftFile = { dir: string; file: string }

export const draftFilesIn = (root: string): FoundDraftFile[] =>
  foldersIn(root).flatMap((dir) => draftNamesIn(dir).map((file) => ({ dir, file: path.join(dir, file) })))

/** Returns the folders that hold files but no draft file. It may still be on its way, or was deleted. */
export const loneFoldersIn = (root: string): string[] =>
  foldersIn(root).filter((dir) => {
    const names = entriesOf(dir).map(({ name }) => name)
    // Early betas kept their record of a draft in such a folder.
    return !names.some(isDraftFileName) && !names.includes(PRIVATE_FOLDER_NAME) && itemsIn(dir).length > 0
  })

function foldersIn(root: string): string[] {
  const { draftsDir } = workspaceLayout(root)
  const folders = entriesOf(draftsDir).filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
  return folders.map(({ name }) => path.join(draftsDir, name))
}

type NewFolder = {
  draft: DraftFile
  /** Names that must not be used, although there are no such folders. */
  reserved?: readonly string[]
  /** The folder's name. Defaults to the date on which the draft was started. */
  named?: string
  root: string
  timeZone: string
}

/** Creates a folder for a new draft and writes its file there. Throws the disk's error. */
export function makeDraftFolder({ draft, named, reserved = [], root, timeZone }: NewFolder): {
  folder: string
  draft: DraftFile
  file: string
} {
  const { draftsDir } = workspaceLayout(root)
  const name = safeFolderName(named ?? '') || dayOf(draft.created, timeZone)
  makeFolderInDataSync(draftsDir)
  const folder = withReserveSync(draftsDir, () => makeFreeFolder(draftsDir, name, reserved))
  const file = path.join(folder, DRAFT_FILE_NAME)
  try {
    writeDraftFile(file, draft)
  } catch (error) {
    rmdirSync(folder)
    throw error
  }
  return { folder, draft, file }
}

/**
 * Whether everything in the folder belongs to this draft. If a folder holds several drafts, each owns only what it names. A sync service's
 * copy of this draft takes nothing from it.
 */
export function ownsDraftFolder(dir: string, id: string): boolean {
  return draftNamesIn(dir).every((name) => {
    const its = readDraftFile(path.join(dir, name))?.id
    return its === id || its === idOfCopy(id, name)
  })
}

/**
 * Returns the id for a draft that a sync service put beside another one with the same id, because both were changed at the same time. It is
 * the same on every computer.
 */
export const idOfCopy = (id: string, fileName: string): string => madeId(id, fileName.normalize())

/** Returns the id for the draft of a folder without a draft file, which is the same on every computer. */
export const idOfFolder = (dir: string): string => madeId(path.basename(dir).normalize())

const madeId = (...parts: string[]) => createHash('sha256').update(JSON.stringify(parts)).digest('hex').slice(0, 26)

/** Returns the files in a draft's folder that are sent with it. */
export function draftFolderItems(dir: string, draft: Pick<DraftFile, 'id' | 'context'>, root: string): DraftPath[] {
  return ownsDraftFolder(dir, draft.id) ? itemsIn(dir) : namedIn(dir, draft, root).flatMap(itemAt)
}

const itemsIn = (dir: string): DraftPath[] =>
  entriesOf(dir).flatMap(({ name }) => {
    // Names that start like this belong to programs' temporary files.
    const isItem = !isDraftFileName(name) && !isFileManagerRecord(name) && !name.startsWith('.~')
    return isItem ? itemAt(path.join(dir, name)) : []
  })

/** Returns the real path of an item directly inside a draft's folder, or nothing for anything else. */
export function draftFolderItemAt(dir: string, target: string): string | undefined {
  const name = path.basename(target)
  if (!name || name === '.' || name === '..' || isDraftFileName(name)) return undefined
  try {
    const parent = realpathSync(path.dirname(target))
    if (parent !== realpathSync(dir)) return undefined
    return itemAt(path.join(parent, name))[0]?.path
  } catch {
    return undefined
  }
}

/** Returns what the folder's other drafts refer to, so that deleting one draft doesn't remove their files. */
export function pastedIntoOthers(dir: string, id: string, root: string): Set<string> {
  const others = draftNamesIn(dir).flatMap((name) => readDraftFile(path.join(dir, name)) ?? [])
  return new Set(others.filter((draft) => draft.id !== id).flatMap((draft) => namedIn(dir, draft, root)))
}

function namedIn(dir: string, { context = [] }: Pick<DraftFile, 'context'>, root: string): string[] {
  const named = context.flatMap((line) => {
    const entry = contextEntryOf(line, { dir, root })
    return entry && 'path' in entry && isBelow(dir, entry.path)
      ? [[entry.path, ...nameVariants(entry.path)].find(existsSync) ?? entry.path]
      : []
  })
  return Array.from(new Set(named))
}

/** Skips links, because somebody else could have created one that leads anywhere. */
function itemAt(target: string): DraftPath[] {
  const stats = lstatSync(target, { throwIfNoEntry: false })
  if (stats?.isFile()) return [{ kind: 'file', path: target }]
  return stats?.isDirectory() ? [{ kind: 'folder', path: target }] : []
}

/** Skips links, because one could present any file as a draft. */
export const draftNamesIn = (dir: string) =>
  entriesOf(dir).flatMap((entry) => (entry.isFile() && isDraftFileName(entry.name) ? [entry.name] : []))

function entriesOf(dir: string) {
  try {
    return readdirSync(dir, { withFileTypes: true }).toSorted((a, b) => (a.name < b.name ? -1 : 1))
  } catch {
    return []
  }
}

function makeFreeFolder(parent: string, wanted: string, reserved: readonly string[]) {
  for (let number = 1; ; number++) {
    const name = number === 1 ? wanted : `${wanted} ${number}`
    if (reserved.includes(name)) continue
    const folder = path.join(parent, name)
    try {
      mkdirSync(folder)
      return folder
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

const MAX_NAME_LENGTH = 80

/** Returns a name that is valid on every file system and isn't skipped when folders are read. Empty if nothing usable remains. */
function safeFolderName(name: string): string {
  const plain = name.replace(/[\s\p{Cc}\\/:*?"<>|]+/gu, ' ').replace(/^[\s.]+/, '')
  const safe = startOfText(plain, MAX_NAME_LENGTH).replace(/[\s.]+$/, '')
  return /^(con|prn|aux|nul|com\d|lpt\d)(\..*)?$/i.test(safe) ? `${safe}_` : safe
}

/** The Swedish format writes dates as 2026-03-01. */
const dayOf = (moment: Date, timeZone: string) => new Intl.DateTimeFormat('sv-SE', { timeZone, dateStyle: 'short' }).format(moment)
