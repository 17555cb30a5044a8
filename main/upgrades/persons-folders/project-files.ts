/*
 * Replaces the hidden settings in each project folder with a project record, and the old
 * instructions with an `AGENTS.md`. Folders are handled one at a time, and a failure is added to
 * the report without stopping the rest. Within a folder, the record is written and read back
 * first, then `AGENTS.md` is written, and only then are the old files deleted. A launch that ends
 * before the deletions can therefore be repeated, because the same text is computed again and
 * recognised.
 */
import { rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { PRIVATE_FOLDER_NAME, PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { readStamp } from '../../draft-files/utc-stamp.ts'
import { underOthers } from '../../../packages/shared/src/other-keys.ts'
import { readProjectRecordsNow } from '../../projects/projects/project-records.ts'
import type { Project } from '../../projects/projects/project.ts'
import { projectsFolderIn } from '../../projects/projects/read-projects.ts'
import { writeProjectSync } from '../../projects/projects/write-project.ts'
import { readNow } from '../read-now.ts'
import { entryExists, isDirectorySync, readDirs } from '../entries.ts'
import { attachedFolders } from '../layout/tasks/grants.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { INSTRUCTIONS_FILE_NAME, SETTINGS_FILE_NAME } from '../old-names.ts'
import { emptyReport, whyLeft, type UpgradeReport } from '../report.ts'
import { removeUnfinishedWrites } from '../unfinished-writes.ts'

type Projects = { rootDir: string; device: DeviceId }

/** Converts the hidden files in which betas kept a project's settings to records, and its instructions to an `AGENTS.md`. */
export function convertProjectsToProjectFiles({ device, old, rootDir }: Projects & Pick<UpgradeFacts, 'old'>): UpgradeReport {
  const report = emptyReport()
  const projects = projectsFolderIn(rootDir)
  // Sorted, so that the report's order doesn't depend on the file system.
  for (const name of readDirs(projects).toSorted()) {
    if (name.startsWith('.')) continue
    const folder = path.join(projects, name)
    // Agents can write in these folders. Settings that turn up after the first look are skipped,
    // or they could name folders for a later step to grant.
    if (!old.includes(path.join(folder, PRIVATE_FOLDER_NAME))) continue
    try {
      const line = convertProjectFolder({ device, folder, rootDir })
      if (line !== undefined) report.done.push(line)
    } catch (error) {
      report.left.push({ where: folder, reason: whyLeft(error) })
    }
  }
  return report
}

/** Returns a line for the log, or undefined if the folder has no such files. Deletes them only after the record has been read back. */
function convertProjectFolder({ device, folder, rootDir }: Projects & { folder: string }): string | undefined {
  const file = path.join(folder, PROJECT_FILE_NAME)
  const own = path.join(folder, PRIVATE_FOLDER_NAME)
  const settingsFile = path.join(own, SETTINGS_FILE_NAME)
  const settings = isDirectorySync(own) && entryExists(settingsFile) ? readJsonRecordSync(settingsFile) : undefined
  if (settings?.kind !== 'read') return undefined
  const { createdAt, folders, id, retired, ...kept } = settings.record
  // Allows letters and digits of any script, `_` and `-`, but no dots or slashes: `tour` passes,
  // while `../a` throws and the folder is reported as left.
  if (typeof id !== 'string' || !/^[\p{L}\p{N}_-]{1,128}$/u.test(id)) throw new Error(`${SETTINGS_FILE_NAME} names no project`)
  const words = path.join(folder, INSTRUCTIONS_FILE_NAME)
  const instructions = readNow(words)?.trim() ?? ''
  // Without a readable stamp, the folder's own time stands in. It must be read before the writes
  // below, which change it.
  const created = readStamp(createdAt) ?? statSync(folder).mtime
  // A later step adds the folders that the person granted to this computer's permissions.
  const granted = attachedFolders(folders, created).map((each) => each.path)
  const text = underOthers(instructions, granted.length ? new Map([['folders', { value: granted }]]) : undefined)
  // If the file has other contents, it is the person's. If not, an interrupted launch wrote it.
  if (entryExists(file) && readNow(file) !== text) return undefined
  // Keeps only values that are text: an `emoji` of 5 is dropped rather than put into the record.
  const texts = ['about', 'color', 'emoji', 'icon', 'legacyId'].flatMap((key) => (typeof kept[key] === 'string' ? [[key, kept[key]]] : []))
  const name = path.basename(folder)
  // The name comes from the folder, not from the settings, and `retired` is set only if it was
  // exactly true.
  const project: Project = { ...Object.fromEntries(texts), created, id, name, ...(retired === true && { retired }) }
  writeProjectSync(rootDir, device, project, { keepsWords: true })
  // Throwing here leaves the hidden files in place, so the settings aren't lost with a bad record.
  if (!readProjectRecordsNow(rootDir).has(id)) throw new Error('its record did not read back as the project')
  removeUnfinishedWrites(folder)
  if (text) replaceOwnFileSync(file, text, {})
  // A project may have had no instructions, and `force` keeps a missing file from being an error.
  rmSync(words, { force: true })
  rmSync(settingsFile, { force: true })
  removeEmptyFolder(own)
  return `converted ${name} to its record`
}
