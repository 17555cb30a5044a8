import { accessSync, constants, lstatSync, readdirSync, statSync, type Stats } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { FORMAT_VERSION, hasWorkspaceIdentity, readWorkspaceIdentity, SETTINGS_VERSION } from '../identity.ts'
import { isFolder } from '../opening/choice.ts'
import { readRegistry } from '../registry/registry.ts'
import { folderConcernHere, type PlaceRefusal, type PlaceWarning } from './folder-concern.ts'
import { libraryFolders } from './folder-places.ts'
import { isSamePlace, isWithin } from './path-key.ts'

type MoveRefusal = PlaceRefusal | 'current' | 'inside' | 'around'
type PlaceAnswer = { refusal?: MoveRefusal; warning?: PlaceWarning }

/** Whether a folder can hold the workspace. The windows word the reasons. */
export type FolderVerdict =
  | {
      kind: 'refused'
      reason: MoveRefusal | 'pinned' | 'not-absolute' | 'unwritable' | 'full' | 'missing' | 'taken' | 'newer' | 'unfinished' | 'slow'
      warning?: PlaceWarning
    }
  | { kind: 'workspace'; name: string; warning?: PlaceWarning }
  | { kind: 'movable'; warning?: PlaceWarning }

export type RefusedFolder = Extract<FolderVerdict, { kind: 'refused' }>

/** The workspace to move; on a first launch it has no folder yet. */
export type MovedWorkspace = { id: string; path?: string; pinned?: boolean }
type MoveServices = { home?: string; temporaryDirs?: string[]; userDataDir: string }
type MoveCheck = MoveServices & { target: string; workspace: MovedWorkspace }

function checkPlace(given: MoveServices & { from?: string; id: string; target: string }): PlaceAnswer {
  const { from, home, id, target, temporaryDirs, userDataDir } = given
  if (from !== undefined && isSamePlace(from, target)) return { refusal: 'current' }
  const holdsOne = hasWorkspaceIdentity(target)
  // A workspace that is there is opened, not moved onto, so its own entry speaks not against it.
  const others = readRegistry(userDataDir).workspaces.filter((entry) => entry.id !== id && !(holdsOne && isSamePlace(entry.path, target)))
  const concern = folderConcernHere({
    folder: target,
    home,
    otherWorkspaces: others.map((entry) => entry.path),
    temporaryDirs,
    userDataDir,
  })
  if (concern?.kind === 'refused') return { refusal: concern.reason }
  const isLibrary = libraryFolders(homedir()).some((library) => isSamePlace(library, target))
  const warning = concern?.reason ?? (isLibrary ? 'apps-data' : undefined)
  const warned = warning && { warning }
  if (from !== undefined && isWithin(target, from)) return { refusal: 'inside', ...warned }
  if (from !== undefined && isWithin(from, target)) return { refusal: 'around', ...warned }
  return { ...warned }
}

/** The verdict on a folder that is there. */
export function checkMoveTarget(check: MoveCheck): FolderVerdict {
  const { target, workspace } = check
  const early = refusedAtOnce(check)
  if (early) return early
  let dataFolder: Stats | undefined
  try {
    if (!statSync(target).isDirectory()) return refused('missing')
    // A folder can be there, and closed to whoever looks into it.
    dataFolder = lstatSync(workspaceLayout(target).dataDir, { throwIfNoEntry: false })
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    return refused(code === 'EACCES' || code === 'EPERM' ? 'unwritable' : 'missing')
  }
  const { refusal, ...warned } = placeOf(check)
  if (refusal) return { ...refused(refusal), ...warned }

  if (dataFolder) {
    if (!dataFolder.isDirectory() || !hasWorkspaceIdentity(target)) return refused('taken')
    const { formatVersion, name } = readWorkspaceIdentity(target)
    return formatVersion > FORMAT_VERSION ? { ...refused('newer'), ...warned } : { kind: 'workspace', name, ...warned }
  }
  if (!isWritable(target)) return refused('unwritable')
  return isUnsettled(workspace, check.userDataDir) ? refused('unfinished') : { kind: 'movable', ...warned }
}

/** The verdict on a folder that the move makes. */
export function checkNewFolderTarget(check: MoveCheck): FolderVerdict {
  const early = refusedAtOnce(check)
  if (early) return early
  const { refusal, ...warned } = placeOf(check)
  if (refusal) return { ...refused(refusal), ...warned }
  if (!isWritable(path.dirname(check.target))) return { ...refused('unwritable'), ...warned }
  return isUnsettled(check.workspace, check.userDataDir) ? { ...refused('unfinished'), ...warned } : { kind: 'movable', ...warned }
}

export type Destination = { contents: 'new' | 'files' | 'empty'; path: string; verdict: FolderVerdict }

/** Reasons that a folder made inside the picked one would meet as well. */
const PICK_ITSELF_REFUSALS = ['own-data', 'other-workspace', 'inside', 'pinned', 'not-absolute', 'missing']

/**
 * Where a picked folder puts the app's folder, which is called `name`: inside the pick, or the pick
 * itself. `itself` is there when the person is to choose between the two.
 */
export function checkFolderPick(given: Omit<MoveCheck, 'target'> & { name: string; picked: string }): {
  folder: Destination
  itself?: Destination
} {
  const { name, picked, ...facts } = given
  const itself = describe(picked, facts)
  const { verdict } = itself
  const isOwnFolder = path.basename(picked).toLowerCase() === name.toLowerCase() || verdict.kind === 'workspace'
  if (isOwnFolder || (verdict.kind === 'refused' && PICK_ITSELF_REFUSALS.includes(verdict.reason))) return { folder: itself }

  const inside = path.join(picked, name)
  if (isNameTaken(inside) || !isFolder(picked)) return { folder: describe(inside, facts) }
  const folder: Destination = { contents: 'new', path: inside, verdict: checkNewFolderTarget({ ...facts, target: inside }) }
  return itself.contents === 'files' && verdict.kind === 'movable' ? { folder, itself } : { folder }
}

/** A link that leads nowhere has its name, too. In a folder that is closed, none is seen. */
export function isNameTaken(place: string): boolean {
  try {
    return lstatSync(place, { throwIfNoEntry: false }) !== undefined
  } catch {
    return false
  }
}

const describe = (target: string, facts: Omit<MoveCheck, 'target'>): Destination => ({
  contents: hasOtherFiles(target) ? 'files' : 'empty',
  path: target,
  verdict: checkMoveTarget({ ...facts, target }),
})

const refused = <Reason extends string>(reason: Reason) => ({ kind: 'refused' as const, reason })

function refusedAtOnce({ target, workspace }: MoveCheck) {
  if (workspace.pinned) return refused('pinned')
  return path.isAbsolute(target) ? undefined : refused('not-absolute')
}

const placeOf = ({ workspace, ...check }: MoveCheck) => checkPlace({ ...check, from: workspace.path, id: workspace.id })

/** What is neither a file manager's record nor the workspace's own. */
function hasOtherFiles(folder: string) {
  try {
    return readdirSync(folder).some((name) => !isFileManagerRecord(name) && name !== path.basename(workspaceLayout(folder).dataDir))
  } catch {
    // A folder that cannot be read has its verdict.
    return false
  }
}

function isWritable(folder: string) {
  try {
    accessSync(folder, constants.W_OK | constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** A workspace that an upgrade or an earlier move left half-way has files in two places. */
function isUnsettled({ id, path: folder }: MovedWorkspace, userDataDir: string) {
  if (folder === undefined) return false
  const pending = readRegistry(userDataDir).workspaces.find((entry) => entry.id === id)?.pendingMove
  return (pending !== undefined && !isSamePlace(pending.from, folder)) || readWorkspaceIdentity(folder).settingsVersion < SETTINGS_VERSION
}
