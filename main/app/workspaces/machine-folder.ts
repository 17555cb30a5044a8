import { mkdirSync, renameSync, statSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'

/**
 * Where this computer keeps its own part of a workspace: keys, browser data, permissions. These
 * folders lie apart from the workspaces that the app makes, so that what opens one opens no other.
 */
export const workspaceMachineDirOf = (userDataDir: string, id: string): string => path.join(userDataDir, 'machines', id)

/** Stands for the owner whose record is damaged. */
const UNKNOWN_OWNER = 'unknown'

const ownerFile = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.owner)

/** The workspace that a machine folder belongs to, or nothing for a folder that none has taken yet. */
export function readOwner(machineDir: string): string | undefined {
  const read = readJsonRecordSync(ownerFile(machineDir))
  if (read.kind === 'missing') return undefined
  const owner = read.kind === 'read' ? read.record.workspaceId : undefined
  // A damaged record may name anybody: its folder is nobody's to take.
  return typeof owner === 'string' && /^[\w-]+$/.test(owner) ? owner : UNKNOWN_OWNER
}

export function writeOwner(machineDir: string, workspaceId: string): void {
  writeWholeFile(ownerFile(machineDir), JSON.stringify({ workspaceId }, null, 2))
}

/** Puts a machine folder that belongs to another workspace beside itself: its keys are neither handed on nor lost. */
function setAsideMachineDir(machineDir: string, owner: string, now: number = Date.now()): void {
  const aside = `${machineDir}.${owner}`
  renameSync(machineDir, statSync(aside, { throwIfNoEntry: false }) ? `${aside}.${now}` : aside)
}

/** Whether a workspace still has the machine folder that the registry gave it. A damaged record does not cost it its keys. */
export function isStillOwner(machineDir: string, workspaceId: string): boolean {
  const owner = readOwner(machineDir)
  return owner === workspaceId || owner === UNKNOWN_OWNER
}

/** The machine folder for a workspace, which from now on owns it. `wasOwner`: the registry gave it this folder before. */
export function claimMachineDir(machineDir: string, workspaceId: string, wasOwner: boolean): string {
  const owner = readOwner(machineDir)
  if (owner === workspaceId) return machineDir
  if (owner !== undefined && !(wasOwner && owner === UNKNOWN_OWNER)) setAsideMachineDir(machineDir, owner)
  mkdirSync(machineDir, { recursive: true, mode: 0o700 })
  writeOwner(machineDir, workspaceId)
  return machineDir
}

/** The machine folder for a first launch, which no workspace owns yet. */
export function claimUnplacedMachineDir(userDataDir: string, id = 'default'): string {
  const machineDir = workspaceMachineDirOf(userDataDir, id)
  const owner = readOwner(machineDir)
  if (owner !== undefined) setAsideMachineDir(machineDir, owner)
  mkdirSync(machineDir, { recursive: true, mode: 0o700 })
  return machineDir
}
