import { lstatSync } from 'node:fs'
import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { holdsPermissions } from '../../permissions/settings.ts'
import { entryExists, isFolderBelow, moveEntryWhole, readEntries } from '../entries.ts'
import {
  BROWSER_FILES,
  BROWSER_PROFILE_DIR_NAMES,
  DB_FILE_SUFFIXES,
  HISTORY_DB_FILE_NAME,
  KEY_FILES,
  PAGE_THUMBNAILS_DIR_NAME,
  TOP_LEVEL_PERMISSIONS,
  TRAVELING_FILES,
  WINDOW_FILES,
} from '../old-names.ts'
import { dropEqual, putAside } from '../replaced.ts'
import { workspaceSettingsDirOf, workspaceThumbnailsDirOf } from '../settings/settings-folder.ts'

export type MachineMove = {
  from: string
  to: string
  /**
   * Whether the entry contains keys, permissions, approvals or a browser's sessions. From a workspace that comes from elsewhere, these are
   * never taken over.
   */
  givesRights?: boolean
  /** The database to which this log belongs. Beside another database, it would damage that one. */
  database?: string
}

/**
 * Returns what the betas kept in the workspace although it belongs to one computer, with its current place. The programs of apps' servers
 * are reinstalled instead, because they were at the top, where agents can write.
 */
export function plannedMoves({ machineDir, workspacePath }: { machineDir: string; workspacePath: string }): MachineMove[] {
  const { dataDir } = workspaceLayout(workspacePath)
  const settings = workspaceSettingsDirOf(workspacePath)
  const { browser, keys, permissions, preferences, state, window } = WORKSPACE_MACHINE_ENTRIES
  // This file is among the person's own files, and may be one of them.
  const topLevelPermissions = path.join(workspacePath, TOP_LEVEL_PERMISSIONS)
  const machine = (...names: string[]) => path.join(machineDir, ...names)
  const settingsTo = (names: readonly string[], folder: string) =>
    names.map((name) => ({ from: path.join(settings, name), to: machine(folder, name) }))
  const rights = (moves: MachineMove[]) => moves.map((move) => ({ ...move, givesRights: true }))
  const keyFiles = new Set([...KEY_FILES, ...readEntries(settings).filter((name) => name.endsWith('.enc'))])
  // Move the logs first, so that the database finds them there if the launch is interrupted.
  const history = DB_FILE_SUFFIXES.toReversed().map((suffix) => ({
    from: path.join(dataDir, HISTORY_DB_FILE_NAME + suffix),
    to: machine(browser, HISTORY_DB_FILE_NAME + suffix),
    ...(suffix && { database: machine(browser, HISTORY_DB_FILE_NAME) }),
  }))
  return [
    ...rights(settingsTo([...keyFiles], keys)),
    { from: path.join(settings, 'state.json'), to: machine(state) },
    ...rights([
      ...settingsTo(BROWSER_FILES, browser),
      ...BROWSER_PROFILE_DIR_NAMES.map((name) => ({ from: path.join(dataDir, name), to: machine(browser, name) })),
      ...history,
      { from: workspaceThumbnailsDirOf(workspacePath), to: machine(browser, PAGE_THUMBNAILS_DIR_NAME) },
    ]),
    ...settingsTo(WINDOW_FILES, window),
    ...(holdsPermissions(topLevelPermissions) ? rights([{ from: topLevelPermissions, to: machine(permissions) }]) : []),
    { from: path.join(settings, 'preferences.json'), to: machine(preferences) },
    ...TRAVELING_FILES.map((name) => ({ from: path.join(settings, name), to: path.join(dataDir, name) })),
  ]
}

type Moving = MachineMove & {
  done: string[]
  /** Set if an earlier launch was interrupted. Whatever was created at the target since then is moved into this folder. */
  overwrite?: string
  workspacePath: string
}

/** Makes one of these moves. If that isn't possible, the entry stays and a line for the log says why. */
export function moveEntry({ database, done, from, overwrite, to, workspacePath }: Moving): void {
  if (!entryExists(from)) return
  if (isLinked(from, workspacePath)) return void done.push(`left ${from}: it is a link, or in one`)
  if (database !== undefined && entryExists(database)) return void done.push(`left ${from}: ${database} is already there`)
  if (entryExists(to)) {
    if (dropEqual(from, to)) return void done.push(`removed ${from}, which is the same as ${to}`)
    if (overwrite === undefined) return void done.push(`left ${from}: ${to} is already there`)
    putAside(to, overwrite)
  }
  moveEntryWhole(from, to)
  done.push(`moved ${from} to ${to}`)
}

/** Whether the entry, or a folder between it and the workspace, is a link. */
function isLinked(place: string, workspacePath: string): boolean {
  const names = path.relative(workspacePath, place).split(path.sep)
  return !isFolderBelow(workspacePath, names.slice(0, -1)) || lstatSync(place).isSymbolicLink()
}
