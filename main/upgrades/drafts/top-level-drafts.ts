import { readFileSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ulid } from 'ulid'
import { isDraftFileName, parseDraftFile, readDraftFile, writeDraftFile } from '../../draft-files/draft-file.ts'
import { draftFilesIn } from '../../draft-files/draft-folders.ts'
import { freeFolderName, isDirectorySync, moveEntryWhole, readDirs, readEntries, readFiles } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeLeftEmpty } from '../move-entries.ts'
import { TOP_LEVEL_DRAFTS_FOLDER_NAME } from '../old-names.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'
import { isSameFile } from '../replaced.ts'
import type { Move } from '../stored-paths.ts'
import { betaRecordFile, isPlainFile } from './beta-draft.ts'

const draftsIn = (folder: string) =>
  readEntries(folder).flatMap((name) => (isDraftFileName(name) && readDraftFile(path.join(folder, name))) || [])

/** Whether a folder holds nothing but copies of what another one holds: a sync service has begun to bring it from another computer. */
const isPartOf = (folder: string, whole: string) =>
  isDirectorySync(folder) &&
  readEntries(folder).every((name) => isFileManagerRecord(name) || isSameFile(path.join(folder, name), path.join(whole, name)))

/**
 * Agents write where these drafts lie. Among the app's own, a draft that asks to be sent goes off as if the person had pressed Send: from
 * here, none does.
 */
function leaveUnsent(folder: string) {
  for (const name of readFiles(folder).filter(isDraftFileName)) {
    const file = path.join(folder, name)
    const draft = parseDraftFile(readFileSync(file, 'utf8'), statSync(file).mtime, ulid())
    if (draft?.send === undefined && draft?.sending === undefined) continue
    const { send: _asked, sending: _begun, ...rest } = draft
    writeDraftFile(file, rest)
  }
}

/** Brings the drafts that a beta kept in the person's sight into the data folder. */
export function moveTopLevelDrafts({
  noteMoves,
  rewriteStoredPaths,
  rootDir,
}: Pick<UpgradeFacts, 'noteMoves' | 'rewriteStoredPaths' | 'rootDir'>): UpgradeReport {
  const report = emptyReport()
  // As the listing spells it: where a disk ignores case, an earlier beta's drafts would read as these.
  if (!readEntries(rootDir).includes(TOP_LEVEL_DRAFTS_FOLDER_NAME)) return report
  const { draftsDir } = workspaceLayout(rootDir)
  const top = path.join(rootDir, TOP_LEVEL_DRAFTS_FOLDER_NAME)
  const moves: Move[] = []
  const known = draftFilesIn(rootDir).flatMap(({ file }) => readDraftFile(file) ?? [])
  for (const name of readDirs(top).toSorted()) {
    const from = path.join(top, name)
    const drafts = draftsIn(from)
    // A person may keep writings of their own under that name.
    if (!drafts.length && !isPlainFile(betaRecordFile(from))) continue
    // Another computer brought it in, and a sync service has yet to take it away here. Of two with one id, the newer words stand.
    if (drafts.length && drafts.every((draft) => known.some(({ id, updated }) => id === draft.id && updated >= draft.updated))) {
      report.left.push({ where: from, reason: 'the draft it holds is already in the drafts folder' })
      continue
    }
    try {
      leaveUnsent(from)
      const arriving = path.join(draftsDir, name)
      if (isPartOf(arriving, from)) rmSync(arriving, { recursive: true })
      const to = path.join(draftsDir, freeFolderName(draftsDir, name))
      noteMoves([{ from, to }])
      moveEntryWhole(from, to)
      moves.push({ from, to })
      report.done.push(`moved ${from} to ${to}`)
    } catch (error) {
      report.left.push({ where: from, reason: String(error) })
    }
  }
  removeLeftEmpty(top)
  if (moves.length) report.done.push(...rewriteStoredPaths(moves))
  return report
}
