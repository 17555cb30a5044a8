import { mkdirSync, renameSync, statSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'

/**
 * Returns the folder with this computer's part of a workspace: keys, browser data and permissions. These folders are kept apart from the
 * workspaces, so that access to one doesn't give access to the other.
 */
export const workspaceMachineDirOf = (userDataDir: string, id: string): string => path.join(userDataDir, 'machines', id)

/** Used as the owner if the record is damaged. */
const UNKNOWN_OWNER = 'unknown'

const ownerFile = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.owner)

/** Returns the workspace that owns a machine folder, or undefined if it has no owner yet. */
export function readOwner(machineDir: string): string | undefined {
  const read = readJsonRecordSync(ownerFile(machineDir))
  if (read.kind === 'missing') return undefined
  const owner = read.kind === 'read' ? read.record.workspaceId : undefined
  // A damaged record could name any workspace, so nobody may take over its folder.
  return typeof owner === 'string' && /^[\w-]+$/.test(owner) ? owner : UNKNOWN_OWNER
}

export function writeOwner(machineDir: string, workspaceId: string): void {
  writeWholeFile(ownerFile(machineDir), JSON.stringify({ workspaceId }, null, 2))
}

/** Renames a machine folder that belongs to another workspace, so that its keys are neither passed on nor lost. */
function setAsideMachineDir(machineDir: string, owner: string, now: number = Date.now()): void {
  const aside = `${machineDir}.${owner}`
  renameSync(machineDir, statSync(aside, { throwIfNoEntry: false }) ? `${aside}.${now}` : aside)
}

/** Whether a workspace still owns the machine folder that the registry lists for it. A damaged record doesn't cost it its keys. */
export function isStillOwner(machineDir: string, workspaceId: string): boolean {
  const owner = readOwner(machineDir)
  return owner === workspaceId || owner === UNKNOWN_OWNER
}

/**
 * Makes a workspace the owner of a machine folder and returns that folder. `wasOwner` means that the registry already listed this folder
 * for it.
 */
export function claimMachineDir(machineDir: string, workspaceId: string, wasOwner: boolean): string {
  const owner = readOwner(machineDir)
  if (owner === workspaceId) return machineDir
  if (owner !== undefined && !(wasOwner && owner === UNKNOWN_OWNER)) setAsideMachineDir(machineDir, owner)
  mkdirSync(machineDir, { recursive: true, mode: 0o700 })
  writeOwner(machineDir, workspaceId)
  return machineDir
}

/** Returns the machine folder for a first launch, which no workspace owns yet. */
export function claimUnplacedMachineDir(userDataDir: string, id = 'default'): string {
  const machineDir = workspaceMachineDirOf(userDataDir, id)
  const owner = readOwner(machineDir)
  if (owner !== undefined) setAsideMachineDir(machineDir, owner)
  mkdirSync(machineDir, { recursive: true, mode: 0o700 })
  return machineDir
}
