import { rmSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { MOVING_MARKER } from '../../permissions/taken-over.ts'
import { entryExists, isDirectorySync } from '../entries.ts'
import type { SettingsIdentity } from '../settings/workspace-settings.ts'
import { replacedEntriesFolder, steps, type CleanupPlace } from './cleanup.ts'
import { removeUnfinishedWrites } from '../unfinished-writes.ts'
import { moveEntry, plannedMoves, type MachineMove } from './moves.ts'
import { foldLayoutMarkers, mergeFeaturesIntoPreferences, removeLeftovers } from './tidy-ups.ts'

type Settling = Omit<CleanupPlace, 'hasRootSettings'> & {
  identity: Pick<SettingsIdentity, 'write'>
  hasRootSettings: () => boolean
  /** Whether the workspace's settings have this build's format. If not, some of the files to move may not be there yet. */
  areSettingsDone: () => boolean
  /** Whether an earlier launch has already moved everything, so that whatever is there now came from elsewhere. */
  isTakenOver: boolean
  isTrusted: boolean
  log: Pick<Logger, 'info'>
}

/**
 * Moves what belongs to this computer out of the workspace into its machine folder, and deletes what no build reads any more. Never throws:
 * the workspace opens anyway, and the next launch continues.
 */
export function settleMachineData(given: Settling): void {
  const { hasRootSettings, identity, isTakenOver, log, machineDir, workspacePath } = given
  const moved: string[] = []
  moveMachineData({ ...given, done: moved })
  // If the data folder is a link, it belongs to another workspace.
  if (isDirectorySync(workspaceLayout(workspacePath).dataDir)) {
    const tidying = { done: moved, workspacePath }
    attempt(moved, 'fold the layout markers', () => foldLayoutMarkers({ ...tidying, identity }))
    if (!isTakenOver) attempt(moved, 'merge the feature flags', () => mergeFeaturesIntoPreferences({ ...tidying, machineDir }))
    attempt(moved, 'remove the leftovers', () => removeLeftovers(tidying))
  }
  attempt(moved, 'remove what killed launches were writing', () => removeUnfinishedWrites(machineDir))
  for (const line of moved) log.info(`Machine data: ${line}`)

  const cleaned: string[] = []
  for (const { label, run } of steps({ ...given, hasRootSettings: hasRootSettings() })) attempt(cleaned, label, () => run(cleaned))
  for (const line of cleaned) log.info(`Machine cleanup: ${line}`)
}

function attempt(done: string[], label: string, run: () => void): boolean {
  try {
    run()
    return true
  } catch (error) {
    done.push(`could not ${label}: ${String(error)}`)
    return false
  }
}

type Moving = Pick<Settling, 'areSettingsDone' | 'isTakenOver' | 'isTrusted' | 'machineDir' | 'workspacePath'> & { done: string[] }

function moveMachineData({ areSettingsDone, done, isTakenOver, isTrusted, machineDir, workspacePath }: Moving): void {
  const found = plannedMoves({ machineDir, workspacePath }).filter(({ from }) => entryExists(from))
  const moves = found.filter(({ to }) => !isTakenOver || isBelow(workspacePath, to))
  const marker = path.join(machineDir, MOVING_MARKER)
  const before = readJsonRecordSync(marker)
  const isAllThere = areSettingsDone()
  if (!moves.length && before.kind === 'missing' && isAllThere) return
  // If a launch was interrupted, stores that have opened since may have written their defaults there.
  const promised = new Set(before.kind === 'read' && Array.isArray(before.record.free) ? (before.record.free as unknown[]) : [])
  const free = moves.map(({ to }) => to).filter((to) => promised.has(to) || !entryExists(to))
  if (!isTakenOver && (!isAllThere || (free.length && !isDeepStrictEqual([...promised], free))))
    attempt(done, 'note what moves', () => writeWholeFile(marker, JSON.stringify({ free }, null, 2)))

  const move = (each: MachineMove) => {
    if (each.givesRights && !isTrusted) return void done.push(`left ${each.from}: the folder came from elsewhere`)
    const overwrite = promised.has(each.to) ? replacedEntriesFolder(machineDir) : undefined
    return moveEntry({ ...each, done, workspacePath, ...(overwrite !== undefined && { overwrite }) })
  }
  const areAllMoved = moves.map((each) => attempt(done, `move ${each.from}`, () => move(each))).every(Boolean)
  if (areAllMoved && isAllThere) rmSync(marker, { force: true })
}
