import { lstatSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isOnSilentDisk } from '../../../base/disks/silent-disks.ts'
import type { MoveNotMade } from '../../../notices/notice.ts'
import { UncopiedError } from '../../../upgrades/copy-checked.ts'
import { keepLeftBehind } from '../../../upgrades/left-behind.ts'
import { canLayOutIn, isLaidOut } from '../../../upgrades/layout/sweep.ts'
import { temporaryCopyOf, moveEntrySync, removeEmptyFolder, setAside, setAsideAllBut } from '../../../upgrades/move-entries.ts'
import { asideFolderIn, isAttachment, uncopiedAttachments, unmovedPath } from '../../../upgrades/move-the-rest.ts'
import { createNotedMoves } from '../../../upgrades/noted-moves.ts'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { bytesLacking, hasRoomToMove } from '../folder-checks/free-space.ts'
import { checkMoveTarget } from '../folder-checks/move-checks.ts'
import { withMoveLock } from '../folder-checks/move-lock.ts'
import { isSamePlace, isWithin } from '../folder-checks/path-key.ts'
import { readWorkspaceIdentity } from '../identity.ts'
import { workspaceMachineDirOf } from '../machine-folder.ts'
import { readRegistry, updateRegistry, withEntry, type RegistryEntry } from '../registry/registry.ts'
import type { ResolvedWorkspace } from './choice.ts'
import { openElsewhereBy } from './open-mark.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

type MoveRequest = {
  id: string
  to: string
  userDataDir: string
  /** Whether only the data folder moves, and everything beside it stays with the person. */
  isDataOnly?: boolean
}

/** Makes the next launch move a workspace, before anything in it is open. */
export function requestMove({ id, isDataOnly = false, to, userDataDir }: MoveRequest): void {
  changeEntry(userDataDir, id, (entry) => ({
    ...entry,
    pendingMove: { from: entry.path, to: path.resolve(to), askedAt: Date.now(), ...(isDataOnly && { isDataOnly }) },
  }))
}

export function hasPendingMove(id: string, userDataDir: string): boolean {
  return entryOf(userDataDir, id)?.pendingMove !== undefined
}

/** Whether a moved workspace still has an old layout that must be upgraded. If it hasn't arrived completely, this has to wait. */
export function hasOldLayout(id: string, userDataDir: string): boolean {
  const entry = entryOf(userDataDir, id)
  if (entry?.oldLayoutOf === undefined || entry.pendingMove) return false
  const identity = readWorkspaceIdentity(entry.path)
  return identity.id === entry.oldLayoutOf && !isLaidOut(identity)
}

/** Whether any workspace is waiting to be moved. */
export const isMoveAsked = (userDataDir: string): boolean =>
  readRegistry(userDataDir).workspaces.some(({ pendingMove }) => pendingMove !== undefined)

/** Whether this launch should try again what an earlier move left behind. */
export const isUnmovedDue = (userDataDir: string): boolean => readRegistry(userDataDir).workspaces.some((entry) => dueIn(entry).length > 0)
const dueIn = ({ isRetryAsked, path: to, unmoved = [] }: RegistryEntry) =>
  unmoved.filter(({ bytes, from, isCostly }) => {
    if ([from, to].some(isOnSilentDisk)) return false
    return !isCostly || isRetryAsked || (bytes !== undefined && bytesLacking(bytes, to) === 0)
  })
const isAnyDue = (entry: RegistryEntry) => entry.pendingMove !== undefined || dueIn(entry).length > 0

/** Makes the next launch try all that earlier moves left behind, even what was in vain before. */
export function requestUnmoved({ id, userDataDir }: { id: string; userDataDir: string }): void {
  changeEntry(userDataDir, id, (entry) => (entry.unmoved?.length ? { ...entry, isRetryAsked: true } : entry))
}

type Move = {
  userDataDir: string
  workspace: ResolvedWorkspace
  upgrades: Partial<WorkspaceUpgrades>
  log: (line: string) => void
  onNotMade?: (move: MoveNotMade) => void
}

/**
 * Makes a requested move, or continues an interrupted one, and returns the workspace at its current place. The data folder is moved first,
 * as a whole. Then the registry names the new folder, and the remaining files follow. What can't be moved stays, the person is told, and
 * later launches try again. If files had to be copied to another disk, the originals are set aside until the workspace has opened in its
 * new place.
 */
export function makePendingMove({ userDataDir, workspace, upgrades, log, onNotMade }: Move): ResolvedWorkspace {
  const { id, pinned } = workspace
  const { moveTheRest, rewriteStoredPaths } = upgrades
  const asked = entryOf(userDataDir, id)
  if (pinned || !asked || !isAnyDue(asked)) return workspace
  if (!moveTheRest || !rewriteStoredPaths) {
    log('The move of the workspace waits for a launch that can make it')
    return workspace
  }
  const machineDir = workspaceMachineDirOf(userDataDir, id)
  return withMoveLock(machineDir, () => {
    const entry = entryOf(userDataDir, id)
    // Another process may have made the move while this one was waiting.
    if (!entry || !isAnyDue(entry)) return { ...workspace, path: entry?.path ?? workspace.path }
    if ([entry.path, entry.pendingMove?.from, entry.pendingMove?.to].some((each) => typeof each === 'string' && isOnSilentDisk(each))) {
      log('The move of the workspace waits for a disk that doesn’t answer')
      return workspace
    }
    if (openElsewhereBy(machineDir) !== null) {
      log('The workspace is open in another process, so its move waits')
      return workspace
    }
    // This fails on a full disk. The next launch will continue from the actual state.
    const note = (change: (entry: RegistryEntry) => RegistryEntry) => {
      try {
        changeEntry(userDataDir, id, change)
        return true
      } catch (error) {
        log(`How far the move of the workspace is could not be noted: ${String(error)}`)
        return false
      }
    }
    const to = entry.pendingMove?.to ?? entry.path
    if (typeof to !== 'string') return workspace
    const place: Pick<RegistryEntry, 'oldLayoutOf' | 'path'> = { path: to }
    if (!isSamePlace(entry.path, to)) {
      const problem = bringDataFolder({ aside: asideOf(entry), entry, to, userDataDir })
      if (problem) {
        log(`The workspace stays where it is: ${problem.why}`)
        note(withoutMove)
        onNotMade?.({
          to,
          isFull: problem.why === NO_ROOM,
          at: Date.now(),
          ...(problem.uncopied !== undefined && { uncopied: problem.uncopied }),
        })
        return workspace
      }
      const identity = readWorkspaceIdentity(to)
      if (isWithin(entry.path, userDataDir) && canLayOutIn(to, identity)) place.oldLayoutOf = identity.id
      note((current) => ({ ...current, ...place }))
    }
    const moved = { ...workspace, path: to }
    const noted = createNotedMoves(machineDir, ([whole, ...renamed]) =>
      rewriteStoredPaths({ machineDir, moves: whole ? [...renamed, whole] : renamed, rootDir: to }),
    )
    const bring = (from: string, aside: string, only?: RegistryEntry['unmoved']) => {
      const isDataOnly = only ? only.every((each) => each.isDataOnly) : entry.pendingMove?.isDataOnly === true
      const left = holdsOther(from, entry)
        ? (only ?? [{ at: '' }]).map((each) => ({ ...each, reason: 'Another workspace is in that folder now.' }))
        : moveTheRest({ aside, from, isDataOnly, noteMoves: (moves) => noted.noteMoves(moves), to, ...(only && { only }) })
      const [old, now] = isDataOnly ? [from, to].map((folder) => workspaceLayout(folder).dataDir) : [from, to]
      if (!only || left.length < only.length)
        for (const line of noted.rewriteStoredPaths([{ from: old, to: now, isWhole: true }])) log(line)
      const isCopy = lstatSync(aside, { throwIfNoEntry: false }) !== undefined
      const isNoted = note((current) => ({
        ...(only ? current : { ...withoutMove(current), ...place }),
        ...(isCopy && { copiedFrom: aside }),
        isRetryAsked: undefined,
        unmoved: [
          ...(current.unmoved ?? []).filter((each) => !only?.some(({ at }) => each.from === from && each.at === at)),
          ...left.map((each) => ({ ...each, from, ...(isDataOnly && { isDataOnly }) })),
        ],
      }))
      if (!isCopy && isNoted) removeOldFolder(from, userDataDir)
    }
    try {
      if (entry.pendingMove) {
        bring(entry.pendingMove.from, asideOf(entry))
        log('The workspace was moved to the folder that was picked for it')
      }
      // The workspace may have moved back to where some of it still was.
      note((current) => ({ ...current, unmoved: current.unmoved?.filter(({ from }) => !isSamePlace(from, to)) }))
      for (const [from, only] of Map.groupBy(dueIn(entry), (each) => each.from)) {
        if (isSamePlace(from, to)) continue
        const { copiedFrom } = entryOf(userDataDir, id) ?? {}
        // Only one folder's originals can wait for the trash.
        if (copiedFrom === undefined || path.dirname(copiedFrom) === from) bring(from, copiedFrom ?? asideFolderIn(from, Date.now()), only)
      }
    } catch (error) {
      // Every file is in one place or the other. The next launch moves the rest.
      log(`Some files are still in their old folder: ${String(error)}`)
    }
    tellUnmoved({ log, machineDir, unmoved: entryOf(userDataDir, id)?.unmoved })
    return moved
  })
}

/** Whether the person has since made another workspace in a folder, so that the files there are that one's. */
function holdsOther(folder: string, { workspaceId }: RegistryEntry): boolean {
  const { id } = readWorkspaceIdentity(folder)
  return id !== undefined && id !== workspaceId
}

/** Puts what is in earlier folders on the person's list. */
function tellUnmoved({ log, machineDir, unmoved = [] }: Pick<RegistryEntry, 'unmoved'> & Pick<Move, 'log'> & { machineDir: string }) {
  const left = unmoved.map((each) => ({ where: unmovedPath(each.from, each), reason: each.reason }))
  for (const { reason, where } of left) log(`Left ${where}: ${reason}`)
  try {
    keepLeftBehind({ by: 'move', left, machineDir })
  } catch (error) {
    log(`What was left behind could not be noted: ${String(error)}`)
  }
}

function asideOf({ path: folder, pendingMove }: RegistryEntry): string {
  const askedAt = pendingMove?.askedAt
  return asideFolderIn(pendingMove?.from ?? folder, typeof askedAt === 'number' ? askedAt : 0)
}

const NO_ROOM = 'the disk of its new folder has no room for it'

type Bringing = { aside: string; entry: RegistryEntry; to: string; userDataDir: string }

/**
 * Moves the data folder, unless an earlier launch did so but ended before it could record it. Returns why the folder wasn't moved, if so.
 */
function bringDataFolder({ aside, entry, to, userDataDir }: Bringing): { why: string; uncopied?: string } | undefined {
  const { id, workspaceId, path: from } = entry
  const [source, target] = [workspaceLayout(from).dataDir, workspaceLayout(to).dataDir]
  const asideData = path.join(aside, PRIVATE_FOLDER_NAME)
  try {
    if (workspaceId === undefined || readWorkspaceIdentity(to).id !== workspaceId) {
      const verdict = checkMoveTarget({ target: to, userDataDir, workspace: { id, path: from } })
      if (verdict.kind === 'workspace') return { why: 'its new folder holds another workspace' }
      if (verdict.kind === 'refused') return { why: `its new folder is refused (${verdict.reason})` }
      if (!hasRoomToMove(entry.pendingMove?.isDataOnly === true ? source : from, to)) return { why: NO_ROOM }
      moveEntrySync(source, target, asideData, ({ at, code }) => {
        if (!isAttachment(at)) throw new UncopiedError(code, path.join(source, Buffer.from(at, 'latin1').toString()))
      })
    } else if (lstatSync(source, { throwIfNoEntry: false })) {
      const uncopied = uncopiedAttachments(from, to).map((at) => Buffer.from(at, 'latin1'))
      if (uncopied.length) setAsideAllBut(uncopied, Buffer.from(source), Buffer.from(asideData))
      else setAside(source, asideData)
    }
    return undefined
  } catch (error) {
    // An incomplete copy would take up space forever.
    rmSync(temporaryCopyOf(target), { recursive: true, force: true })
    if (isDiskFull(error)) return { why: NO_ROOM }
    return { why: String(error), ...(error instanceof UncopiedError && { uncopied: error.path }) }
  }
}

/** Removes the old folder if it is empty and the app created it. The person's own folders stay. */
export function removeOldFolder(folder: string, userDataDir: string): void {
  if (path.basename(folder) === APP_NAME || isWithin(folder, userDataDir)) removeEmptyFolder(folder)
}

const entryOf = (userDataDir: string, id: string) => readRegistry(userDataDir).workspaces.find((entry) => entry.id === id)

const withoutMove = (entry: RegistryEntry): RegistryEntry => ({ ...entry, pendingMove: undefined })

function changeEntry(userDataDir: string, id: string, change: (entry: RegistryEntry) => RegistryEntry) {
  updateRegistry({
    userDataDir,
    change(registry) {
      const entry = registry.workspaces.find((known) => known.id === id)
      return entry ? withEntry(registry, change(entry)) : registry
    },
  })
}
