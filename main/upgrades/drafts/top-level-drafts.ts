import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isDraftFileName, readDraftFile } from '../../projects/draft-files/draft-file.ts'
import { draftFilesIn } from '../../projects/draft-files/draft-folders.ts'
import { freeFolderName, moveEntryWhole, readDirs, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeLeftEmpty } from '../move-entries.ts'
import { TOP_LEVEL_DRAFTS_FOLDER_NAME } from '../old-names.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'
import type { Move } from '../stored-paths.ts'
import { betaRecordFile, isPlainFile } from './beta-draft.ts'

const draftsIn = (folder: string) =>
  readEntries(folder).flatMap((name) => (isDraftFileName(name) && readDraftFile(path.join(folder, name))?.id) || [])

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
  const known = new Set(draftFilesIn(rootDir).map(({ file }) => readDraftFile(file)?.id))
  for (const name of readDirs(top).toSorted()) {
    const from = path.join(top, name)
    const drafts = draftsIn(from)
    // A person may keep writings of their own under that name.
    if (!drafts.length && !isPlainFile(betaRecordFile(from))) continue
    // Another computer brought it in, and a sync service has yet to take it away here.
    if (drafts.length && drafts.every((id) => known.has(id))) {
      report.left.push({ where: from, reason: 'the draft it holds is already in the drafts folder' })
      continue
    }
    try {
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
