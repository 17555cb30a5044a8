import { rmSync } from 'node:fs'
import path from 'node:path'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { entryExists } from '../entries.ts'
import { TAKE_IN_MARKER } from '../old-names.ts'
import { workspaceSettingsDirOf } from './settings-folder.ts'
import { takeInLegacyFiles } from './take-in.ts'

/** The parts of a workspace's identity that the settings' upgrades read and write. */
export type SettingsIdentity = {
  /** Whether the folder has an identity file yet. */
  exists: () => boolean
  /** Throws if the record exists but can't be read. */
  read: () => { name: string; settingsVersion: number }
  write: (change: {
    formatVersion?: number
    layoutVersion?: number
    legacyProjectsMigrated?: boolean
    name?: string
    settingsVersion?: number
  }) => void
}

type Migrating = {
  identity: SettingsIdentity
  /** Whether this is the workspace that the app keeps in its own data until the person picks a folder. */
  inAppData: boolean
  /** Moves each draft out of a beta's list into its own folder. If that fails, throws, and the next launch continues. */
  moveKeptDrafts: (given: { done: string[]; workspacePath: string }) => void
  packaged: boolean
  userDataDir: string
  workspacePath: string
}

/** The version of the settings' format that this build reads. */
const CURRENT_VERSION = 2

/** Upgrades a workspace's settings to this build's format. */
export function migrateWorkspaceSettings(given: Migrating): string[] {
  const { identity, inAppData, moveKeptDrafts, packaged, userDataDir, workspacePath } = given
  const done: string[] = []
  try {
    const hadIdentity = identity.exists()
    const { name, settingsVersion } = identity.read()
    if (settingsVersion >= CURRENT_VERSION) return done
    if (settingsVersion < 1) {
      const marker = path.join(workspaceSettingsDirOf(workspacePath), TAKE_IN_MARKER)
      if (inAppData) {
        const overwrite = entryExists(marker)
        writeWholeFile(marker, JSON.stringify({ pid: process.pid }))
        try {
          takeInLegacyFiles({ done, overwrite, packaged, userDataDir, workspacePath })
        } catch (error) {
          // The list of drafts may have been imported even if something else failed.
          moveKeptDrafts({ done, workspacePath })
          throw error
        }
      }
      identity.write({
        settingsVersion: 1,
        name: inAppData ? 'Default' : hadIdentity ? name : path.basename(path.resolve(workspacePath)),
        ...(!hadIdentity && !inAppData && { formatVersion: 2 }),
      })
      rmSync(marker, { force: true })
    }
    moveKeptDrafts({ done, workspacePath })
    identity.write({ settingsVersion: CURRENT_VERSION })
    done.push(`settings at version ${CURRENT_VERSION}`)
  } catch (error) {
    done.push(`workspace settings migration stopped: ${String(error)}`)
  }
  return done
}
