import { readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { LostFolder, LostReason } from '@tesselwick/shared/setup.ts'
import { identityFile, WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { isOnSilentDisk } from '../../../base/disks/silent-disks.ts'
import type { MoveNotMade } from '../../../notices/notice.ts'
import { isDiskThere } from '../finding/place-on-disk.ts'
import { isWithin } from '../folder-checks/path-key.ts'
import { isTakenOver } from '../../../permissions/taken-over.ts'
import { firstShut, describeShutFolder, type ShutPlace } from '../folder-checks/shut-place.ts'
import { mendIdentity } from '../damaged-identity.ts'
import { FORMAT_VERSION, populateWorkspace, readWorkspaceIdentityToChange } from '../identity.ts'
import { claimUnplacedMachineDir, isStillOwner, workspaceMachineDirOf } from '../machine-folder.ts'
import { readRegistry, type RegistryEntry } from '../registry/registry.ts'
import type { PlacedRun, UnplacedRun } from '../run.ts'
import { holdsAnother, holdsAnything, isFolder, resolveWorkspace } from './choice.ts'
import { hasPendingMove, makePendingMove } from './move.ts'
import { settleFolders } from './settle-folders.ts'
import { isReplaced } from './settle.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

/** Why an existing workspace isn't opened. The message is for the person. */
export type LaunchRefusal = LostFolder & { message: string }

export type LaunchVerdict =
  | { kind: 'refused'; id: string; machineDir: string; refusal: LaunchRefusal }
  | { kind: 'pinned-lost'; lost: { path: string; reason: string } }
  | UnplacedRun
  | (PlacedRun & {
      /** Set if the folder had lost its records, so that a new workspace was created in it. */
      startedOver?: true
      moveNotMade?: MoveNotMade
    })

type Given = { log: Logger; packaged: boolean; pin?: string; userDataDir: string; upgrades?: Partial<WorkspaceUpgrades> }

/** Finds the workspace for this launch, moves it if that was requested, upgrades its settings and prepares its folders. */
export function resolveLaunchWorkspace({ log, packaged, pin, userDataDir, upgrades = {} }: Given): LaunchVerdict {
  for (const line of upgrades.migrateMachineSettings?.({ userDataDir }) ?? []) log.info(`Settings migration: ${line}`)
  const known = readRegistry(userDataDir).workspaces
  const resolved = resolveWorkspace({ pin, userDataDir })
  for (const problem of resolved.problems) log.warn(problem)
  let moveNotMade: MoveNotMade | undefined
  const workspace = makePendingMove({
    userDataDir,
    workspace: resolved.workspace,
    upgrades,
    log: (line) => log.info(line),
    onNotMade: (move) => (moveNotMade = move),
  })

  const { id, isDefault, path: folder, pinned } = workspace
  const problem = problemAfterMending({ folder, id, log, userDataDir })
  if (problem && pinned) return { kind: 'pinned-lost', lost: { path: folder, reason: problem.message } }
  const refused = (refusal: LaunchRefusal): LaunchVerdict => ({
    kind: 'refused',
    id,
    machineDir: workspaceMachineDirOf(userDataDir, id),
    refusal,
  })
  const isOurs = isWithin(folder, userDataDir)
  const entry = known.find((each) => each.id === id)
  const wasKnown = entry?.workspaceId !== undefined
  const there = () => isDiskThere(folder, entry?.onDisk) && { isDiskThere: true as const }
  // Unplugging a disk may leave an empty folder behind, often one of the system's. What is written there would be hidden once the disk is back.
  if (wasKnown && !pinned && !isOurs && (!problem || problem.reason === 'foreign') && !holdsAnything(folder))
    return refused({ path: folder, reason: 'emptied', ...there(), message: 'Its files are gone. Its disk may not be connected.' })
  if (problem && problem.reason !== 'missing') return refused(problem)
  // Version 1 kept tasks and projects in the default workspace without a data folder.
  const isOf1x = isOurs && isDefault && !wasKnown && !problem && holdsAnything(folder)
  const isNew = !problem && !isFolder(workspaceLayout(folder).dataDir) && !isOf1x
  // The default workspace's folder wasn't chosen by the person, so let them choose one now.
  if (problem || (isNew && isDefault && !pinned && isOurs)) {
    const lost: LostFolder | undefined = wasKnown || !isOurs ? { path: folder, reason: 'missing', ...there() } : undefined
    return { kind: 'unplaced', id, machineDir: unplacedMachineDir(userDataDir, id), ...(lost && { lost }) }
  }
  // The new folder's disk was unplugged during the move, which goes on when that is back.
  if (isNew && hasPendingMove(id, userDataDir))
    return refused({ path: folder, reason: 'emptied', message: 'Its files are gone, and not everything has been moved there yet.' })
  // Opened as this one, it would lose its own sign-ins, and so would this one.
  if (!pinned && entry && holdsAnother({ workspaces: known }, { ...entry, path: folder }))
    return refused({ path: folder, reason: 'emptied', message: 'Another workspace is in its place.' })
  try {
    if (isNew) populateWorkspace({ color: 'gray', dir: folder, name: path.basename(folder) })
    for (const line of upgrades.migrateWorkspaceSettings?.({ packaged, userDataDir, workspace }) ?? [])
      log.info(`Settings migration: ${line}`)
    const trust = trustIn({ folder, id, known, userDataDir })
    const opened =
      upgrades.settleMachineFolders?.({ ...trust, log, userDataDir, workspace }) ?? settleFolders({ log, userDataDir, workspace })
    return {
      kind: 'placed',
      workspace: { ...opened, ...trust },
      ...(isNew && wasKnown && { startedOver: true }),
      ...(moveNotMade && { moveNotMade }),
    }
  } catch (error) {
    // The disk is full or read-only, so nothing that the person types in this workspace would be saved.
    const message = `The workspace’s folders can’t be written (${String(error)}).`
    if (pinned) return { kind: 'pinned-lost', lost: { path: folder, reason: message } }
    return refused({ path: folder, reason: 'unwritable', message })
  }
}

function problemAfterMending({ folder, id, log, userDataDir }: { folder: string; id: string; log: Logger; userDataDir: string }) {
  const problem = problemWith(folder)
  if (problem?.reason !== 'damaged') return problem
  try {
    if (!mendIdentity({ folder, id, userDataDir })) return problem
    log.warn(`The damaged identity of ${folder} was written again from its copy`)
    return problemWith(folder)
  } catch (error) {
    log.warn(`The damaged identity of ${folder} can't be replaced`, error)
    return problem
  }
}

/**
 * Decides whether permissions stored in the folder may apply on this computer. Must run before anything is imported from the folder,
 * because it would then look like this computer's own.
 */
function trustIn(given: { folder: string; id: string; known: readonly RegistryEntry[]; userDataDir: string }) {
  const { folder, id, known, userDataDir } = given
  const entry = known.find((each) => each.id === id)
  const isTrusted = isWithin(folder, userDataDir) || (entry !== undefined && !entry.isFromElsewhere && !isReplaced(entry, userDataDir))
  const machineDir = workspaceMachineDirOf(userDataDir, id)
  const name = WORKSPACE_MACHINE_ENTRIES.permissions
  // Earlier versions kept them at the top of the workspace.
  const folders = [machineDir, ...(isTrusted ? [folder] : [])]
  return {
    isTakenOver: isTakenOver(machineDir),
    isTrusted,
    isFirstTimeHere: !folders.some((each) => statSync(path.join(each, name), { throwIfNoEntry: false })),
  }
}

/**
 * Returns the machine folder while the workspace's own folder is lost. Keeps its keys in place, because the folder may come back or the
 * person may choose a new one.
 */
function unplacedMachineDir(userDataDir: string, id: string): string {
  const machineDir = workspaceMachineDirOf(userDataDir, id)
  const owner = readRegistry(userDataDir).workspaces.find((entry) => entry.id === id)?.workspaceId
  return owner !== undefined && isStillOwner(machineDir, owner) ? machineDir : claimUnplacedMachineDir(userDataDir, id)
}

/** Returns why a folder can't be opened as a workspace, if so. An empty folder is fine. */
export function problemWith(folder: string): LaunchRefusal | undefined {
  const because = (reason: LostReason, message: string) => ({ path: folder, reason, message })
  const becauseShut = (shut: ShutPlace) => because(shut.reason, describeShutFolder(shut, [folder]))
  if (isOnSilentDisk(folder)) return because('slow', 'The disk or server with this folder isn’t answering.')
  const layout = workspaceLayout(folder)
  // Otherwise work in it would be lost, or the chats would seem to be gone.
  const shut = firstShut([folder, ...Object.values(layout)])
  if (shut) return becauseShut(shut)
  try {
    readdirSync(folder)
  } catch (error) {
    const reason = lostFor((error as NodeJS.ErrnoException).code)
    const messages: Partial<Record<LostReason, string>> = {
      missing: 'The folder is not there.',
      denied: 'You don’t have access to a folder above it.',
    }
    return because(reason, messages[reason] ?? `The folder can’t be read (${String(error)}).`)
  }
  try {
    const { formatVersion } = readWorkspaceIdentityToChange(folder)
    if (formatVersion <= FORMAT_VERSION) return undefined
    return because('newer', 'A newer version of Tesselwick has used this folder. Update Tesselwick to open it.')
  } catch (error) {
    const file = identityFile(folder)
    const shutFile = firstShut([file])
    if (shutFile) return becauseShut(shutFile)
    const code = error instanceof Error ? codeOf(error.cause) : undefined
    if (code !== undefined) return because(lostFor(code), `${file} can’t be read (${code}).`)
    const cause = error instanceof Error && error.cause instanceof Error ? ` (${error.cause.message})` : ''
    return because(
      'damaged',
      `${file} is damaged or hasn’t fully synced yet${cause}. Wait for its sync to finish, or put back an earlier copy.`,
    )
  }
}

/** Translates a file system's error code into the reason why a folder can't be opened. */
export function lostFor(code: string | undefined): LostReason {
  if (code === 'ENOENT' || code === 'ENOTDIR') return 'missing'
  if (code === 'ETIMEDOUT') return 'slow'
  return code === 'EACCES' || code === 'EPERM' ? 'denied' : 'unreadable'
}
