import { readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { makeFolderInDataSync } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { workspaceLayout, WORKSPACE_DATA_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { entryExists, freeEntryName, isDirectorySync, isFolderBelow, moveEntryWhole } from '../entries.ts'
import { freePlace } from '../layout/set-aside.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { BETA_DRAFT_FILE_NAME, KEPT_DRAFTS_KEY, SETTINGS_DIR_NAME } from '../old-names.ts'
import { attachedOf, betaRecordFile, isDraftId, isPlainFile, type Attached } from './beta-draft.ts'

type Given = { workspacePath: string; done: string[] }
type KeptDraft = { id: string; text?: unknown; createdAt?: unknown; updatedAt?: unknown; topicId?: unknown; attached?: unknown }

/**
 * Moves drafts out of the single list in which a beta kept them among the workspace's settings. Each gets its own folder, which a later
 * step converts to the current format. If the list contains anything else, it is set aside.
 */
export function moveKeptDraftsToFolders({ done, workspacePath }: Given): void {
  const settings = path.join(workspaceLayout(workspacePath).dataDir, SETTINGS_DIR_NAME)
  const list = path.join(settings, 'drafts.json')
  if (entryExists(list)) {
    const kept = readList(list)
    const drafts = (kept ?? []).filter(isKeptDraft)
    let count = 0
    for (const draft of drafts) if (moveKeptDraft(workspacePath, draft)) count++
    if (kept?.length) done.push(`moved ${count} drafts into their folders`)
    if (kept?.length === drafts.length) rmSync(list)
    else {
      const aside = freePlace(path.join(workspaceLayout(workspacePath).setAsideDir, SETTINGS_DIR_NAME), 'drafts.json')
      moveEntryWhole(list, aside)
      done.push(`set aside ${list} in ${aside}: not all of it reads as drafts`)
    }
  }
  rmSync(path.join(settings, 'history.json'), { force: true })
}

function readList(file: string): unknown[] | undefined {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'))
    const kept = typeof stored === 'object' && stored !== null ? (stored as Record<string, unknown>)[KEPT_DRAFTS_KEY] : undefined
    return Array.isArray(kept) ? kept : undefined
  } catch (error) {
    // A file that can't be read now may be readable later. Any other error means that it is damaged.
    if (!(error instanceof SyntaxError)) throw error
    return undefined
  }
}

const isKeptDraft = (value: unknown): value is KeptDraft =>
  typeof value === 'object' && value !== null && 'id' in value && isDraftId(value.id)

/** Returns whether the draft was written. A draft that already has its folder is left alone. */
function moveKeptDraft(workspacePath: string, { attached, createdAt, id, text, topicId, updatedAt }: KeptDraft): boolean {
  const folder = path.join(workspaceLayout(workspacePath).draftsDir, id)
  const record = betaRecordFile(folder)
  if (entryExists(record)) return false
  makeFolderInDataSync(path.dirname(record))
  const items = attachedOf(attached).map((item) => ({ ...item.fields, path: bringStaged(workspacePath, { folder, id, item }) }))
  const words = path.join(folder, BETA_DRAFT_FILE_NAME)
  if (!entryExists(words)) writeWholeFile(words, typeof text === 'string' ? text : '')
  writeWholeFile(record, JSON.stringify({ createdAt, updatedAt, topicId, attached: items }, null, 2))
  return true
}

/** Moves a pasted item out of its own folder into the draft's, and returns where it is now. */
function bringStaged(workspacePath: string, { folder, id, item }: { folder: string; id: string; item: Attached }): string {
  const isInFolders = (place: string) => isFolderBelow(workspacePath, path.relative(workspacePath, path.dirname(place)).split(path.sep))
  const places = stagedFilesOf(workspacePath, id, item.path)
  const staged = places.find((place) => isInFolders(place) && (isPlainFile(place) || isDirectorySync(place)))
  if (staged === undefined) {
    // An interrupted launch had moved the item but not recorded its new place.
    const brought = path.join(folder, path.basename(item.path))
    return places.length && entryExists(brought) ? brought : item.path
  }
  const place = path.join(folder, freeEntryName(folder, path.basename(staged)))
  moveEntryWhole(staged, place)
  removeEmptyFolder(path.dirname(staged))
  return place
}

/** Returns where a pasted file or folder may be. Until the workspace's layout is upgraded, drafts are at the top of the workspace. */
function stagedFilesOf(workspacePath: string, id: string, item: string): string[] {
  const top = path.join(workspacePath, WORKSPACE_DATA_ENTRIES.drafts)
  const below = path.relative(path.join(top, id), path.resolve(top, id, item)).split(path.sep)
  const { draftsDir } = workspaceLayout(workspacePath)
  const inData = path.relative(path.join(draftsDir, id), item).split(path.sep)
  const named = [below, inData].find((names) => names.length === 2 && names.every((name) => name !== '' && name !== '..'))
  return named ? [draftsDir, top].map((drafts) => path.join(drafts, id, ...named)) : []
}
