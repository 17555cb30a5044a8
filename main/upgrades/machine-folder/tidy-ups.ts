import { readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { z } from 'zod'
import { FeatureNameSchema } from '../../base/preferences.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { entryExists, readEntries } from '../entries.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { DEAD_WINDOW_FILE_NAME, LAYOUT_VERSION_MARKER, LEGACY_PROJECTS_MARKER } from '../old-names.ts'
import { putAside } from '../replaced.ts'
import { workspaceSettingsDirOf } from '../settings/settings-folder.ts'
import type { SettingsIdentity } from '../settings/workspace-settings.ts'
import { removeUnfinishedWrites } from '../unfinished-writes.ts'

// Cleans up after moving files from a workspace into its machine folder.

type Tidying = { done: string[]; workspacePath: string }

/** Moves the betas' two marker files, which say how far the workspace's folders were upgraded, into its identity. */
export function foldLayoutMarkers({ done, identity, workspacePath }: Tidying & { identity: Pick<SettingsIdentity, 'write'> }): void {
  const { dataDir } = workspaceLayout(workspacePath)
  const version = path.join(dataDir, LAYOUT_VERSION_MARKER)
  const migrated = path.join(dataDir, LEGACY_PROJECTS_MARKER)
  const hasVersion = entryExists(version)
  const isMigrated = entryExists(migrated)
  if (!hasVersion && !isMigrated) return
  const text = hasVersion ? readFileSync(version, 'utf8').trim() : ''
  const isNumber = /^\d{1,9}$/.test(text)
  if (isNumber || isMigrated) {
    identity.write({ ...(isNumber && { layoutVersion: Number(text) }), ...(isMigrated && { legacyProjectsMigrated: true }) })
    done.push('folded the layout markers into workspace.json')
  }
  for (const marker of [version, migrated]) rmSync(marker, { force: true })
}

type Merging = Tidying & { machineDir: string; known?: z.ZodType<string> }

/** Copies the experiments that the person turned on or off to this computer's preferences. */
export function mergeFeaturesIntoPreferences({ done, known = FeatureNameSchema, machineDir, workspacePath }: Merging): void {
  const source = path.join(workspaceSettingsDirOf(workspacePath), 'features.json')
  const read = readJsonRecordSync(source)
  if (read.kind === 'missing') return
  // Set the file aside instead of deleting it, because it may be incomplete or temporarily unreadable.
  if (read.kind === 'unreadable') return void putAside(source, workspaceLayout(workspacePath).setAsideDir)
  const flags = Object.fromEntries(
    Object.entries(read.record).filter(([name, value]) => known.safeParse(name).success && typeof value === 'boolean'),
  )
  const file = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.preferences)
  const count = Object.keys(flags).length
  if (count) {
    const preferences = readJsonRecordSync(file)
    if (preferences.kind === 'unreadable') throw new Error(`${file} could not be read`, { cause: preferences.cause })
    const before = preferences.kind === 'read' ? preferences.record : {}
    writeWholeFile(file, JSON.stringify({ ...before, features: { ...(before.features as object | undefined), ...flags } }, null, 2))
  }
  rmSync(source)
  done.push(`merged ${count} feature ${count === 1 ? 'flag' : 'flags'} into ${file}`)
}

/** Removes what nothing reads any more, and the settings folder if the moves have left it empty. */
export function removeLeftovers({ done, workspacePath }: Tidying): void {
  const { dataDir } = workspaceLayout(workspacePath)
  const window = path.join(dataDir, DEAD_WINDOW_FILE_NAME)
  if (entryExists(window)) {
    rmSync(window, { recursive: true })
    done.push(`removed ${DEAD_WINDOW_FILE_NAME}, which nothing reads`)
  }
  rmSync(path.join(dataDir, WORKSPACE_MACHINE_ENTRIES.openMark), { force: true })
  removeUnfinishedWrites(dataDir)
  const settings = workspaceSettingsDirOf(workspacePath)
  // Remove unfinished files of a killed launch.
  for (const name of readEntries(settings)) if (/^\.~.*tmp$/.test(name)) rmSync(path.join(settings, name), { force: true })
  removeEmptyFolder(settings)
}
