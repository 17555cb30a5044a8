/*
 * Converts draft folders that still hold a beta record to the current format, and reports what was
 * moved and what was left. convertBetaDrafts clears leftovers, then hands the folders one by one
 * to moveDraftFolder, which finds or creates the new draft, lets movePasted bring the files over
 * and links the attachments in the draft's context. The old text and then the record are deleted
 * only after that. A run that was cut short is therefore picked up by the next one, which
 * recognises the new draft by its id.
 */
import { rmSync } from 'node:fs'
import path from 'node:path'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { contextLineOf } from '../../draft-files/context-lines.ts'
import { readDraftFile, writeDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'
import { draftFilesIn, makeDraftFolder, type FoundDraftFile } from '../../draft-files/draft-folders.ts'
import { entryExists, freeEntryName, isDirectorySync, moveEntryWhole, readDirs, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { BETA_DRAFT_FILE_NAME } from '../old-names.ts'
import { textIn } from '../read-now.ts'
import { emptyReport, whyLeft, type UpgradeReport } from '../report.ts'
import { removeUnfinishedWrites } from '../unfinished-writes.ts'
import {
  attachedOf,
  betaRecordFile,
  isDraftId,
  isPlainFile,
  momentOf,
  readBetaRecord,
  type Attached,
  type BetaRecord,
} from './beta-draft.ts'

type Given = Pick<UpgradeFacts, 'now' | 'rootDir'> & {
  /** Defaults to the computer's own. */
  timeZone?: string
}

/** Converts the drafts of the first betas to the current format. */
export function convertBetaDrafts({ timeZone, ...given }: Given): UpgradeReport {
  const report = emptyReport()
  const { draftsDir } = workspaceLayout(given.rootDir)
  // A day's folder such as 2025-03-03 passes isDraftId as well, so the record is what tells a
  // draft still to be converted from a finished one.
  const names = readDirs(draftsDir).filter((name) => isDraftId(name) && entryExists(betaRecordFile(path.join(draftsDir, name))))
  if (!names.length) return report
  // Remove unfinished files of a killed launch. They would otherwise move along with a draft, or keep an empty folder alive.
  for (const folder of readDirs(draftsDir).map((name) => path.join(draftsDir, name))) {
    removeUnfinishedWrites(path.join(folder, PRIVATE_FOLDER_NAME))
    removeUnfinishedWrites(folder)
    removeEmptyFolder(folder)
  }
  // Read once, because looking up the time zone takes a while.
  const ownZone = timeZone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone
  // Taken after the cleaning and before the first move, so whatever it finds for an id was there
  // before this run. Files that don't read as drafts share the key undefined, which no name
  // matches.
  const found = new Map(draftFilesIn(given.rootDir).map((each) => [readDraftFile(each.file)?.id, each]))
  for (const name of names.toSorted()) {
    const from = path.join(draftsDir, name)
    try {
      const record = readBetaRecord(from)
      if (record) report.done.push(moveDraftFolder({ ...given, timeZone: ownZone, from, id: name, record, there: found.get(name) }))
    } catch (error) {
      report.left.push({ where: from, reason: whyLeft(error) })
    }
  }
  return report
}

type Moving = Given & {
  timeZone: string
  from: string
  id: string
  record: BetaRecord
  /** The existing draft with this id, which an interrupted launch had started to create. */
  there?: FoundDraftFile
}

function moveDraftFolder({ from, id, now, record, rootDir, there, timeZone }: Moving): string {
  const wordsFile = path.join(from, BETA_DRAFT_FILE_NAME)
  const words = isPlainFile(wordsFile) ? textIn(readWholeNow(wordsFile)) : ''
  const created = momentOf(record.createdAt) ?? new Date(now())
  const { topicId } = record
  const draft: DraftFile = {
    id,
    created,
    updated: momentOf(record.updatedAt) ?? created,
    ...(typeof topicId === 'string' && topicId && { project: topicId }),
    words,
  }
  const before = there && readDraftFile(there.file)
  // Different words under the same id mean that this isn't the same draft half moved, so neither
  // text is touched. One line break at either end doesn't count as a difference. If an earlier run
  // has already deleted the old text, there is nothing to compare, and the conversion goes on.
  if (before && entryExists(wordsFile) && before.words !== words.replaceAll('\r\n', '\n').replace(/^\n/, '').replace(/\n$/, ''))
    throw new Error('the draft it holds is already in the drafts folder')
  const { dir, file } = there ?? placeOf(makeDraftFolder({ draft, root: rootDir, timeZone }))
  const attached = attachedOf(record.attached)
  const moved = movePasted(from, dir, new Set(attached.map((item) => pastedName(item, id))))
  const missing: string[] = []
  const context = attached.flatMap((item) => {
    const name = pastedName(item, id)
    // An attachment from outside the draft's folder is linked where it is if its path is absolute.
    // A relative one is dropped.
    if (name === undefined) return path.isAbsolute(item.path) ? [contextLineOf(item, { dir, root: rootDir })] : []
    // A file that an earlier run moved is missing from the map but already in the new folder.
    const now = moved.get(name) ?? (entryExists(path.join(dir, name)) ? name : undefined)
    if (now === undefined) missing.push(name)
    return now === undefined ? [] : [contextLineOf({ kind: item.kind, path: path.join(dir, now) }, { dir, root: rootDir })]
  })
  // Keeps the lines that an earlier run wrote. The Set drops repeated ones, so running this again
  // adds nothing twice.
  if (context.length) writeDraftFile(file, { ...(before ?? draft), context: [...new Set([...(before?.context ?? []), ...context])] })
  rmSync(wordsFile, { force: true })
  // Delete the record last, because it identifies the folder as a draft.
  rmSync(betaRecordFile(from), { force: true })
  removeEmptyFolder(path.dirname(betaRecordFile(from)))
  removeEmptyFolder(from)
  return `moved draft ${id} to ${dir}${missing.length ? `, without ${missing.join(', ')}` : ''}`
}

const placeOf = ({ file, folder }: { file: string; folder: string }): FoundDraftFile => ({ dir: folder, file })

/** Returns the name of a file that was directly in the draft's folder, wherever that was. */
const pastedName = ({ path: place }: Attached, id: string) => (path.basename(path.dirname(place)) === id ? path.basename(place) : undefined)

/** Moves the draft's own files and attached folders. Returns their new names. */
function movePasted(from: string, dir: string, named: ReadonlySet<string | undefined>): Map<string, string> {
  const moved = new Map<string, string>()
  for (const name of readEntries(from).toSorted()) {
    const place = path.join(from, name)
    // Plain files move even if no attachment names them, but a folder moves only if one does.
    // Other folders stay behind.
    const isFolder = named.has(name) && name !== PRIVATE_FOLDER_NAME && isDirectorySync(place)
    if (name === BETA_DRAFT_FILE_NAME || !(isFolder || isPlainFile(place))) continue
    const free = freeEntryName(dir, name)
    moveEntryWhole(place, path.join(dir, free))
    moved.set(name, free)
  }
  return moved
}
