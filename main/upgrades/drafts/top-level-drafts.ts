import { rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ulid } from 'ulid'
import { PlainError } from '../../base/plain-error.ts'
import { isDraftFileName, parseDraftFile, readDraftFile, writeDraftFile } from '../../draft-files/draft-file.ts'
import { draftFilesIn } from '../../draft-files/draft-folders.ts'
import { freeFolderName, isDirectorySync, moveEntryWhole, readDirs, readEntries, readFiles } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeLeftEmpty } from '../move-entries.ts'
import { TOP_LEVEL_DRAFTS_FOLDER_NAME } from '../old-names.ts'
import { readNow } from '../read-now.ts'
import { emptyReport, whyLeft, type UpgradeReport } from '../report.ts'
import { isSameFile } from '../replaced.ts'
import type { Move } from '../stored-paths.ts'
import { betaRecordFile, isPlainFile } from './beta-draft.ts'

/** Throws if a draft can't be read. Agents can write here, and may have put a pipe or a huge file in its place. */
const draftsIn = (folder: string) =>
  readEntries(folder)
    .filter(isDraftFileName)
    .flatMap((name) => parseDraftFile(readNow(path.join(folder, name)) ?? '', new Date()) ?? [])

/**
 * Whether a folder contains only copies of another folder's files. This happens when a sync service has started to deliver the other one.
 */
const isPartOf = (folder: string, whole: string) =>
  isDirectorySync(folder) &&
  readEntries(folder).every((name) => isFileManagerRecord(name) || isSameFile(path.join(folder, name), path.join(whole, name)))

/**
 * Removes requests to be sent from a folder's drafts. Agents can write in this place, and once the draft is among the app's own, it would
 * be sent as if the person had pressed Send.
 */
function leaveUnsent(folder: string) {
  for (const name of readFiles(folder).filter(isDraftFileName)) {
    const file = path.join(folder, name)
    const draft = parseDraftFile(readNow(file) ?? '', statSync(file).mtime, ulid())
    if (draft?.send === undefined && draft?.sending === undefined) continue
    const { send: _asked, sending: _begun, ...rest } = draft
    writeDraftFile(file, rest)
  }
}

/** Moves the drafts that a beta kept at the top of the workspace into the data folder. */
export function moveTopLevelDrafts({
  noteMoves,
  old,
  rewriteStoredPaths,
  rootDir,
}: Pick<UpgradeFacts, 'noteMoves' | 'old' | 'rewriteStoredPaths' | 'rootDir'>): UpgradeReport {
  const report = emptyReport()
  // Compare with the listing, because a disk that ignores case would also find the drafts of an earlier beta.
  if (!readEntries(rootDir).includes(TOP_LEVEL_DRAFTS_FOLDER_NAME)) return report
  const { draftsDir } = workspaceLayout(rootDir)
  const top = path.join(rootDir, TOP_LEVEL_DRAFTS_FOLDER_NAME)
  const moves: Move[] = []
  const known = draftFilesIn(rootDir).flatMap(({ file }) => readDraftFile(file) ?? [])
  for (const name of readDirs(top).toSorted()) {
    const from = path.join(top, name)
    if (!old.includes(from)) continue
    try {
      const drafts = draftsIn(from)
      // The person may keep their own texts under that name.
      if (!drafts.length && !isPlainFile(betaRecordFile(from))) continue
      // Another computer has already moved the draft, and a sync service hasn't removed it here yet. If both have the same id, the newer
      // text wins.
      if (drafts.length && drafts.every((draft) => known.some(({ id, updated }) => id === draft.id && updated >= draft.updated)))
        throw new PlainError('Your drafts already have it.')
      leaveUnsent(from)
      const arriving = path.join(draftsDir, name)
      if (isPartOf(arriving, from)) rmSync(arriving, { recursive: true })
      const to = path.join(draftsDir, freeFolderName(draftsDir, name))
      noteMoves([{ from, to }])
      moveEntryWhole(from, to)
      moves.push({ from, to })
      report.done.push(`moved ${from} to ${to}`)
    } catch (error) {
      report.left.push({ where: from, reason: whyLeft(error) })
    }
  }
  removeLeftEmpty(top)
  if (moves.length) report.done.push(...rewriteStoredPaths(moves))
  return report
}
