import { lstatSync, readdirSync, statSync, type Stats } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { isThere } from '@tesselwick/shared/processes/is-there.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { FORMAT_VERSION, hasWorkspaceIdentity, readWorkspaceIdentity, SETTINGS_VERSION } from '../identity.ts'
import { isFolder, possibleOriginal } from '../opening/choice.ts'
import { readRegistry } from '../registry/registry.ts'
import { folderConcernHere, type PlaceRefusal, type PlaceWarning } from './folder-concern.ts'
import { libraryFolders } from './folder-places.ts'
import { isSamePlace, isWithin } from './path-key.ts'
import { isWritable } from './shut-place.ts'

type MoveRefusal = PlaceRefusal | 'current' | 'inside' | 'around'
type PlaceAnswer = { refusal?: MoveRefusal; warning?: PlaceWarning }

/** Whether a folder can hold the workspace. Windows put the reasons into words. */
export type FolderVerdict =
  | {
      kind: 'refused'
      reason: MoveRefusal | 'pinned' | 'not-absolute' | 'unwritable' | 'full' | 'missing' | 'taken' | 'newer' | 'unfinished' | 'slow'
      warning?: PlaceWarning
    }
  /** `mayBeMoved` means that it is either a known workspace that isn't at its place, or a copy of that. */
  | { kind: 'workspace'; name: string; mayBeMoved?: true; warning?: PlaceWarning }
  | { kind: 'movable'; warning?: PlaceWarning }

export type RefusedFolder = Extract<FolderVerdict, { kind: 'refused' }>

/** The workspace to move. On a first launch it has no folder yet. */
export type MovedWorkspace = { id: string; path?: string; pinned?: boolean }
type MoveServices = { home?: string; temporaryDirs?: string[]; userDataDir: string }
type MoveCheck = MoveServices & { target: string; workspace: MovedWorkspace }

function checkPlace(given: MoveServices & { from?: string; id: string; target: string }): PlaceAnswer {
  const { from, home, id, target, temporaryDirs, userDataDir } = given
  if (from !== undefined && isSamePlace(from, target)) return { refusal: 'current' }
  const holdsOne = hasWorkspaceIdentity(target)
  // If the folder already holds a workspace, that one will be opened, so its own entry is no obstacle.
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

/** Checks an existing folder. */
export function checkMoveTarget(check: MoveCheck): FolderVerdict {
  const { target, workspace } = check
  const early = refusedAtOnce(check)
  if (early) return early
  let dataFolder: Stats | undefined
  try {
    if (!statSync(target).isDirectory()) return refused('missing')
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
    if (formatVersion > FORMAT_VERSION) return { ...refused('newer'), ...warned }
    const mayBeMoved = possibleOriginal(readRegistry(check.userDataDir), target) !== undefined
    return { kind: 'workspace', name, ...(mayBeMoved && { mayBeMoved }), ...warned }
  }
  if (!isWritable(target)) return refused('unwritable')
  return isUnsettled(workspace, check.userDataDir) ? refused('unfinished') : { kind: 'movable', ...warned }
}

/** Checks a folder that the move would create. */
export function checkNewFolderTarget(check: MoveCheck): FolderVerdict {
  const early = refusedAtOnce(check)
  if (early) return early
  const { refusal, ...warned } = placeOf(check)
  if (refusal) return { ...refused(refusal), ...warned }
  if (!isWritable(path.dirname(check.target))) return { ...refused('unwritable'), ...warned }
  return isUnsettled(check.workspace, check.userDataDir) ? { ...refused('unfinished'), ...warned } : { kind: 'movable', ...warned }
}

export type Destination = { contents: 'new' | 'files' | 'empty'; path: string; verdict: FolderVerdict }

/** Reasons that would also apply to a new folder inside the picked one. */
const PICK_ITSELF_REFUSALS = ['own-data', 'other-workspace', 'inside', 'pinned', 'not-absolute', 'missing']

/**
 * Decides where the app's folder, called `name`, goes after the person has picked a folder: inside it, or the picked folder itself.
 * `itself` is set if the person should choose between the two.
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
  if (isThere(inside) || !isFolder(picked)) return { folder: describe(inside, facts) }
  const folder: Destination = { contents: 'new', path: inside, verdict: checkNewFolderTarget({ ...facts, target: inside }) }
  return itself.contents === 'files' && verdict.kind === 'movable' ? { folder, itself } : { folder }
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

/** Whether the folder holds files that belong neither to a file manager nor to the workspace. */
function hasOtherFiles(folder: string) {
  try {
    return readdirSync(folder).some((name) => !isFileManagerRecord(name) && name !== path.basename(workspaceLayout(folder).dataDir))
  } catch {
    // Another check already reports unreadable folders.
    return false
  }
}

/** Whether an unfinished upgrade or move has left the workspace's files in two places. */
function isUnsettled({ id, path: folder }: MovedWorkspace, userDataDir: string) {
  if (folder === undefined) return false
  const pending = readRegistry(userDataDir).workspaces.find((entry) => entry.id === id)?.pendingMove
  return (pending !== undefined && !isSamePlace(pending.from, folder)) || readWorkspaceIdentity(folder).settingsVersion < SETTINGS_VERSION
}
