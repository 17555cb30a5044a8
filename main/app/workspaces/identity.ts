import { lstatSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { identityFile, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { z } from 'zod'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'

/** The folder format that this build writes. A higher number means that a newer build wrote the folder. */
export const FORMAT_VERSION = 2
export const SETTINGS_VERSION = 2

/** The contents of `workspace.json`, which describes the workspace and is the same on every computer. Unknown fields are preserved. */
const IdentitySchema = z.looseObject({
  // Restricted, because the id becomes part of file names here but may have been written by another computer.
  id: z
    .string()
    .regex(/^[\w-]{1,64}$/)
    .optional()
    .catch(undefined),
  name: z.string().optional().catch(undefined),
  color: z.string().catch('gray'),
  formatVersion: z.number().catch(0),
  settingsVersion: z.number().catch(0),
  layoutVersion: z.int().min(0).catch(0),
  legacyProjectsMigrated: z.boolean().catch(false),
  leftTasks: z.array(z.object({ at: z.string(), reason: z.string(), stamp: z.string().optional() })).catch([]),
  chatRecordsConverted: z.boolean().catch(false),
})
export type WorkspaceIdentity = z.infer<typeof IdentitySchema> & { name: string }

export const hasWorkspaceIdentity = (workspacePath: string): boolean =>
  !isOnSilentDisk(workspacePath) && readJsonRecordSync(identityFile(workspacePath)).kind !== 'missing'

/**
 * Reads a workspace's identity. If it can't be read, returns that of a new workspace, so use this only for display and never before a
 * change.
 */
export function readWorkspaceIdentity(workspacePath: string): WorkspaceIdentity {
  const read = isOnSilentDisk(workspacePath) ? undefined : readJsonRecordSync(identityFile(workspacePath))
  return identityFrom(read?.kind === 'read' ? read.record : {}, workspacePath)
}

/**
 * Reads the identity in order to change it. Throws if the file exists but can't be read, for example because it is only half synced.
 * Replacing it with a new identity would cost the workspace its keys and make this build open a newer build's folder.
 */
export function readWorkspaceIdentityToChange(workspacePath: string): WorkspaceIdentity {
  const file = identityFile(workspacePath)
  const read = readJsonRecordSync(file)
  if (read.kind === 'unreadable') throw new Error(`${file} can't be read`, { cause: read.cause })
  return identityFrom(read.kind === 'read' ? read.record : {}, workspacePath)
}

/** Writes the given fields and keeps the others. */
export function writeWorkspaceIdentity(workspacePath: string, identity: Partial<WorkspaceIdentity>): void {
  updateJsonRecordSync(identityFile(workspacePath), () => identity)
}

/** Creates a new workspace in a folder. Without an id, it gets one when it is first opened. */
export function populateWorkspace({ color, dir, id, name }: { color: string; dir: string; id?: string; name: string }): void {
  writeWorkspaceIdentity(dir, {
    ...(id !== undefined && { id }),
    name,
    color,
    formatVersion: FORMAT_VERSION,
    settingsVersion: SETTINGS_VERSION,
    chatRecordsConverted: true,
  })
}

type LayoutMarks = Pick<WorkspaceIdentity, 'layoutVersion' | 'leftTasks' | 'legacyProjectsMigrated'>

/** Reads and writes how far a workspace's folders have been upgraded. This is stored in the workspace, so that it moves with it. */
export function workspaceLayoutMarks(workspacePath: string) {
  return {
    read(): LayoutMarks {
      const { layoutVersion, leftTasks, legacyProjectsMigrated } = readWorkspaceIdentity(workspacePath)
      return { layoutVersion, leftTasks, legacyProjectsMigrated }
    },
    write(change: Partial<LayoutMarks>) {
      writeWorkspaceIdentity(workspacePath, change)
    },
  }
}

/** Whether a folder holds its own workspace. A link to another workspace's data folder doesn't count. */
export function holdsWorkspace(folder: string): boolean {
  const found = lstatSync(workspaceLayout(folder).dataDir, { throwIfNoEntry: false })
  return found?.isDirectory() === true && hasWorkspaceIdentity(folder)
}

/** Whether a folder has a workspace's records, including those from before workspaces had an identity file. */
export function holdsRecords(folder: string): boolean {
  const { dataDir } = workspaceLayout(folder)
  return lstatSync(dataDir, { throwIfNoEntry: false })?.isDirectory() === true && readdirSync(dataDir).length > 0
}

const identityFrom = (record: Record<string, unknown>, workspacePath: string): WorkspaceIdentity => {
  const identity = IdentitySchema.parse(record)
  return { ...identity, name: identity.name ?? path.basename(path.resolve(workspacePath)) }
}
