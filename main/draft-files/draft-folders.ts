import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, rmdirSync } from 'node:fs'
import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { nameVariants } from '@tesselwick/shared/name-variants.ts'
import { makeFolderInDataSync } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DraftPath } from '../../src/shared/drafts.ts'
import { contextEntryOf } from './context-lines.ts'
import { DRAFT_FILE_NAME, isDraftFileName, readDraftFile, writeDraftFile, type DraftFile } from './draft-file.ts'

// Each draft lies in a folder of its own, with what goes with it beside it. The folder's name means
// nothing: a draft is known by the id in its file.

export type FoundDraftFile = { dir: string; file: string }

/** Every draft file of a workspace. */
export function draftFilesIn(root: string): FoundDraftFile[] {
  const { draftsDir } = workspaceLayout(root)
  const folders = entriesOf(draftsDir).filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
  return folders.flatMap(({ name }) => {
    const dir = path.join(draftsDir, name)
    return draftNamesIn(dir).map((file) => ({ dir, file: path.join(dir, file) }))
  })
}

type NewFolder = {
  draft: DraftFile
  /** The folder's name; the day on which the draft was begun when missing. */
  named?: string
  root: string
  timeZone: string
}

/** Makes a folder for a draft that has none yet, and writes its file there. Throws what the disk answers. */
export function makeDraftFolder({ draft, named, root, timeZone }: NewFolder): { folder: string; draft: DraftFile; file: string } {
  const { draftsDir } = workspaceLayout(root)
  const name = safeFolderName(named ?? '') || dayOf(draft.created, timeZone)
  makeFolderInDataSync(draftsDir)
  const folder = makeFreeFolder(draftsDir, name)
  const file = path.join(folder, DRAFT_FILE_NAME)
  try {
    writeDraftFile(file, draft)
  } catch (error) {
    rmdirSync(folder)
    throw error
  }
  return { folder, draft, file }
}

/** Whether what lies in a folder goes with this draft. In a folder of several drafts only what a draft names is its own. */
export function ownsDraftFolder(dir: string, id: string): boolean {
  return draftNamesIn(dir).every((name) => readDraftFile(path.join(dir, name))?.id === id)
}

/** What of a draft's folder goes with its message. */
export function draftFolderItems(dir: string, draft: Pick<DraftFile, 'id' | 'context'>, root: string): DraftPath[] {
  if (ownsDraftFolder(dir, draft.id))
    return entriesOf(dir).flatMap(({ name }) => {
      // A program's own unfinished files begin like this.
      const isItem = !isDraftFileName(name) && !isFileManagerRecord(name) && !name.startsWith('.~')
      return isItem ? itemAt(path.join(dir, name)) : []
    })
  return namedIn(dir, draft, root).flatMap(itemAt)
}

/** The real place of an item that lies directly in a draft's folder, or nothing for anything else. */
export function draftFolderItemAt(dir: string, target: string): string | undefined {
  const name = path.basename(target)
  if (!name || name === '.' || name === '..' || isDraftFileName(name)) return undefined
  try {
    const parent = realpathSync(path.dirname(target))
    if (parent !== realpathSync(dir)) return undefined
    return itemAt(path.join(parent, name))[0]?.path
  } catch {
    // One of the two is not there.
    return undefined
  }
}

/** What the other drafts of a folder name in it: one draft's end must not take it away. */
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

/** Links are left out: in a folder that others write to, one could lead anywhere. */
function itemAt(target: string): DraftPath[] {
  const stats = lstatSync(target, { throwIfNoEntry: false })
  if (stats?.isFile()) return [{ kind: 'file', path: target }]
  return stats?.isDirectory() ? [{ kind: 'folder', path: target }] : []
}

/** A link is none: its words could be any file's. */
const draftNamesIn = (dir: string) => entriesOf(dir).flatMap((entry) => (entry.isFile() && isDraftFileName(entry.name) ? [entry.name] : []))

function entriesOf(dir: string) {
  try {
    return readdirSync(dir, { withFileTypes: true }).toSorted((a, b) => (a.name < b.name ? -1 : 1))
  } catch {
    // Missing or not to be read: it contributes nothing.
    return []
  }
}

function makeFreeFolder(parent: string, name: string) {
  for (let number = 1; ; number++) {
    const folder = path.join(parent, number === 1 ? name : `${name} ${number}`)
    try {
      mkdirSync(folder)
      return folder
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

const MAX_NAME_LENGTH = 80

/** A name that every file system takes and that no folder reading passes over; empty when nothing of it is left. */
function safeFolderName(name: string): string {
  const plain = name.replace(/[\s\p{Cc}\\/:*?"<>|]+/gu, ' ').replace(/^[\s.]+/, '')
  const safe = startOfText(plain, MAX_NAME_LENGTH).replace(/[\s.]+$/, '')
  return /^(con|prn|aux|nul|com\d|lpt\d)(\..*)?$/i.test(safe) ? `${safe}_` : safe
}

/** In Swedish, days are written as file names want them. */
const dayOf = (moment: Date, timeZone: string) => new Intl.DateTimeFormat('sv-SE', { timeZone, dateStyle: 'short' }).format(moment)
