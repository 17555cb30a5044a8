import { rmSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeWholeFile } from '../../base/write-whole-file.ts'
import { entryExists, isDirectorySync } from '../entries.ts'
import { putAside } from '../replaced.ts'
import type { SettingsIdentity } from '../settings/workspace-settings.ts'
import { replacedIn, steps, type CleanupPlace } from './cleanup.ts'
import { removeUnfinishedWrites } from '../unfinished-writes.ts'
import { isLinked, moveEntry, plannedMoves, type MachineMove } from './moves.ts'
import { foldLayoutMarkers, mergeFeaturesIntoPreferences, removeLeftovers } from './tidy-ups.ts'

/** In the machine folder while entries move there: which places were free for them. */
const MOVING_MARKER = 'moving.json'
/** In the folder of what was put aside: what another computer kept in a workspace that came from there. */
const FROM_ELSEWHERE = 'from-elsewhere'

type Settling = Omit<CleanupPlace, 'hasRootSettings'> & {
  identity: Pick<SettingsIdentity, 'write'>
  hasRootSettings: () => boolean
  isTrusted: boolean
  log: Pick<Logger, 'info'>
}

/**
 * Brings what belongs to this computer out of the workspace into its machine folder, and clears away what no build reads. It never
 * throws: the workspace opens all the same, and the next launch goes on.
 */
export function settleMachineData(given: Settling): void {
  const { hasRootSettings, identity, isTrusted, log, machineDir, workspacePath } = given
  const moved: string[] = []
  moveMachineData({ done: moved, isTrusted, machineDir, workspacePath })
  // A data folder that is a link is another workspace's.
  if (isDirectorySync(workspaceLayout(workspacePath).dataDir)) {
    const tidying = { done: moved, workspacePath }
    attempt(moved, 'fold the layout markers', () => foldLayoutMarkers({ ...tidying, identity }))
    attempt(moved, 'merge the feature flags', () => mergeFeaturesIntoPreferences({ ...tidying, machineDir }))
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

type Moving = { done: string[]; isTrusted: boolean; machineDir: string; workspacePath: string }

function moveMachineData({ done, isTrusted, machineDir, workspacePath }: Moving): void {
  const moves = plannedMoves({ machineDir, workspacePath }).filter(({ from }) => entryExists(from))
  const marker = path.join(machineDir, MOVING_MARKER)
  const before = readJsonRecordSync(marker)
  if (!moves.length && before.kind === 'missing') return
  // Stores that opened since a launch stopped within this may have written their defaults there.
  const promised = new Set(before.kind === 'read' && Array.isArray(before.record.free) ? (before.record.free as unknown[]) : [])
  const free = moves.map(({ to }) => to).filter((to) => promised.has(to) || !entryExists(to))
  if (free.length && !isDeepStrictEqual([...promised], free))
    attempt(done, 'note what moves', () => writeWholeFile(marker, JSON.stringify({ free }, null, 2)))

  const move = (each: MachineMove) => {
    if (each.givesRights && !isTrusted) return setAsideForeign(each.from, workspacePath, done)
    const overwrite = promised.has(each.to) ? replacedIn(machineDir) : undefined
    return moveEntry({ ...each, done, workspacePath, ...(overwrite !== undefined && { overwrite }) })
  }
  const areAllMoved = moves.map((each) => attempt(done, `move ${each.from}`, () => move(each))).every(Boolean)
  if (areAllMoved) rmSync(marker, { force: true })
}

/** What the folder says of rights on another computer stays with it, where nothing reads it. */
function setAsideForeign(place: string, workspacePath: string, done: string[]) {
  if (isLinked(place, workspacePath)) return void done.push(`left ${place}: it is a link, or in one`)
  const aside = putAside(place, path.join(workspaceLayout(workspacePath).setAsideDir, FROM_ELSEWHERE))
  done.push(`set ${place} aside as ${aside}, since the folder came from elsewhere`)
}
