import { cpSync, lstatSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { checkMoveTarget } from '../folder-checks/move-checks.ts'
import { withMoveLock } from '../folder-checks/move-lock.ts'
import { isSamePlace } from '../folder-checks/path-key.ts'
import { readWorkspaceIdentity } from '../identity.ts'
import { workspaceMachineDirOf } from '../machine-folder.ts'
import { readRegistry, updateRegistry, withEntry, type RegistryEntry } from '../registry/registry.ts'
import type { ResolvedWorkspace } from './choice.ts'
import { openElsewhereBy } from './open-mark.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

/** Asks the next launch to move a workspace, before anything in it is open. */
export function requestMove({ id, to, userDataDir }: { id: string; to: string; userDataDir: string }): void {
  changeEntry(userDataDir, id, (entry) => ({ ...entry, pendingMove: { from: entry.path, to: path.resolve(to) } }))
}

export function hasPendingMove(id: string, userDataDir: string): boolean {
  return entryOf(userDataDir, id)?.pendingMove !== undefined
}

type Move = { userDataDir: string; workspace: ResolvedWorkspace; upgrades: Partial<WorkspaceUpgrades>; log: (line: string) => void }

/**
 * Makes the move that was asked for, or carries on with one that was cut short, and answers the
 * workspace where it now is. The data folder goes first and whole; from then on the registry names the
 * new folder, and what is left of the old one follows.
 */
export function makePendingMove({ userDataDir, workspace, upgrades, log }: Move): ResolvedWorkspace {
  const { id, pinned } = workspace
  const { moveTheRest, rewriteStoredPaths } = upgrades
  if (pinned || !hasPendingMove(id, userDataDir)) return workspace
  if (!moveTheRest || !rewriteStoredPaths) {
    log('The move of the workspace waits for a launch that can make it')
    return workspace
  }
  const machineDir = workspaceMachineDirOf(userDataDir, id)
  return withMoveLock(machineDir, () => {
    const entry = entryOf(userDataDir, id)
    const to = entry?.pendingMove?.to
    // Another process may have made the move while this one waited.
    if (!entry?.pendingMove || typeof to !== 'string') return { ...workspace, path: entry?.path ?? workspace.path }
    if (openElsewhereBy(machineDir) !== null) {
      log('The workspace is open in another process, so its move waits')
      return workspace
    }
    const { from } = entry.pendingMove
    if (!isSamePlace(entry.path, to)) {
      const problem = bringDataFolder({ entry, to, userDataDir })
      if (problem) {
        log(`The workspace stays where it is: ${problem}`)
        changeEntry(userDataDir, id, withoutMove)
        return workspace
      }
      changeEntry(userDataDir, id, (current) => ({ ...current, path: to }))
    }
    const done: string[] = []
    moveTheRest({ done, from, to })
    done.push(...rewriteStoredPaths({ machineDir, moves: [{ from, to }], rootDir: to }))
    changeEntry(userDataDir, id, withoutMove)
    for (const line of done) log(line)
    log('The workspace was moved to the folder that was picked for it')
    return { ...workspace, path: to }
  })
}

/** Moves the data folder, unless an earlier launch did and ended before it could note it. Answers why it stays. */
function bringDataFolder({ entry, to, userDataDir }: { entry: RegistryEntry; to: string; userDataDir: string }): string | undefined {
  const { id, workspaceId, path: from } = entry
  const [source, target] = [workspaceLayout(from).dataDir, workspaceLayout(to).dataDir]
  try {
    if (workspaceId === undefined || readWorkspaceIdentity(to).id !== workspaceId) {
      const verdict = checkMoveTarget({ target: to, userDataDir, workspace: { id, path: from } })
      if (verdict.kind === 'workspace') return 'its new folder holds another workspace'
      if (verdict.kind === 'refused') return `its new folder is refused (${verdict.reason})`
      moveFolder(source, target)
    }
    // What went to another disk went as a copy. The source is kept, under a name that makes it no workspace.
    if (lstatSync(source, { throwIfNoEntry: false })) renameSync(source, path.join(from, `${PRIVATE_FOLDER_NAME}.moved-${Date.now()}`))
    return undefined
  } catch (error) {
    return String(error)
  }
}

function moveFolder(source: string, target: string) {
  try {
    return renameSync(source, target)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
  }
  const arriving = path.join(path.dirname(target), `.~${PRIVATE_FOLDER_NAME}.moving`)
  rmSync(arriving, { recursive: true, force: true })
  try {
    cpSync(source, arriving, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
    renameSync(arriving, target)
  } catch (error) {
    rmSync(arriving, { recursive: true, force: true })
    throw error
  }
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
