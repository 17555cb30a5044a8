import { statSync } from 'node:fs'
import path from 'node:path'
import { PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { changeTextNow } from '../../base/files/encoded-text.ts'
import { parseProjectFile, withoutFrontMatterKeys, type ProjectFile } from '../../projects/projects/agents-file.ts'
import { readProjectRecordsNow, writeProjectRecords } from '../../projects/projects/project-records.ts'
import type { ProjectRecord } from '../../projects/projects/project.ts'
import { projectsFolderIn, readProjectsNow } from '../../projects/projects/read-projects.ts'
import { emptyReport, whyLeft, type UpgradeReport } from '../report.ts'
import { removeUnfinishedWrites } from '../unfinished-writes.ts'

/** Moves what earlier versions wrote above a project's instructions into its record. Other computers may still run such a version. */
export function moveProjectFrontMatterToStore({ device, rootDir }: { rootDir: string; device: DeviceId }): UpgradeReport {
  const report = emptyReport()
  // A folder without a record gets one. Its id is written to a separate file before it is removed from this one.
  const projects = readProjectsNow(rootDir, device)
  const records = projects.length ? readProjectRecordsNow(rootDir) : new Map<string, ProjectRecord>()
  for (const { id, name } of projects) {
    const file = path.join(projectsFolderIn(rootDir), name, PROJECT_FILE_NAME)
    const takeKeys = (text: string) => {
      const without = withoutFrontMatterKeys(text)
      if (without === undefined) return undefined
      const { mtime, mtimeMs } = statSync(file)
      const record = records.get(id)
      if (record)
        writeProjectRecords(rootDir, device, [{ id, at: Math.floor(mtimeMs), record: absorbed(record, parseProjectFile(text, mtime)) }])
      if (!readProjectRecordsNow(rootDir).has(id)) throw new Error('its record is not in the projects store')
      removeUnfinishedWrites(path.dirname(file))
      return without
    }
    try {
      const text = changeTextNow(file, takeKeys)
      if (text === undefined) continue
      report.done.push(`took ${name}'s front matter into its record${text ? '' : `, and removed its empty ${PROJECT_FILE_NAME}`}`)
    } catch (error) {
      report.left.push({ where: file, reason: whyLeft(error) })
    }
  }
  return report
}

/**
 * Returns the record with the file's values in place of its own. A project has either an emoji or an icon, and a file can't bring back a
 * retired project.
 */
function absorbed(record: ProjectRecord, { about, color, emoji, icon, legacyId, retired }: ProjectFile): ProjectRecord {
  const { emoji: ownEmoji, icon: ownIcon, ...rest } = record
  return {
    ...rest,
    ...(emoji || icon ? { emoji, icon } : { emoji: ownEmoji, icon: ownIcon }),
    ...(about && { about }),
    ...(color && { color }),
    ...(legacyId && { legacyId }),
    ...(retired && { retired }),
  }
}
