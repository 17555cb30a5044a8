import { lstatSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { z } from 'zod'

/** The folder format that this build writes. A folder in a higher one belongs to a newer build. */
export const FORMAT_VERSION = 2
export const SETTINGS_VERSION = 2

/** `workspace.json`: what a workspace says of itself, the same on every computer. Other fields are kept as they are. */
const IdentitySchema = z.looseObject({
  // It becomes part of file names on this computer, and other computers write it.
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
  chatRecordsConverted: z.boolean().catch(false),
})
export type WorkspaceIdentity = z.infer<typeof IdentitySchema> & { name: string }

const identityFile = (workspacePath: string) => path.join(workspaceLayout(workspacePath).dataDir, 'workspace.json')

export const hasWorkspaceIdentity = (workspacePath: string): boolean => readJsonRecordSync(identityFile(workspacePath)).kind !== 'missing'

/** Anything that cannot be read reads as a new workspace: for lists and looks, never for a change. */
export function readWorkspaceIdentity(workspacePath: string): WorkspaceIdentity {
  const read = readJsonRecordSync(identityFile(workspacePath))
  return identityFrom(read.kind === 'read' ? read.record : {}, workspacePath)
}

/**
 * The identity for changing it. Throws for a file that is there and cannot be read, half synced ones
 * included: a new identity in its place would cost the workspace its keys, and open a newer build's
 * folder to this one.
 */
export function readWorkspaceIdentityToChange(workspacePath: string): WorkspaceIdentity {
  const file = identityFile(workspacePath)
  const read = readJsonRecordSync(file)
  if (read.kind === 'unreadable') throw new Error(`${file} can't be read`, { cause: read.cause })
  return identityFrom(read.kind === 'read' ? read.record : {}, workspacePath)
}

/** Writes the given fields; the others stay as the file has them. */
export function writeWorkspaceIdentity(workspacePath: string, identity: Partial<WorkspaceIdentity>): void {
  updateJsonRecordSync(identityFile(workspacePath), () => identity)
}

/** Lays out a new workspace in a folder. Without an id it gets one as it is first opened. */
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

type LayoutMarks = Pick<WorkspaceIdentity, 'layoutVersion' | 'legacyProjectsMigrated'>

/** How far a workspace's folders were brought up to date; the record travels with them. */
export function workspaceLayoutMarks(workspacePath: string) {
  return {
    read(): LayoutMarks {
      const { layoutVersion, legacyProjectsMigrated } = readWorkspaceIdentity(workspacePath)
      return { layoutVersion, legacyProjectsMigrated }
    },
    write(change: Partial<LayoutMarks>) {
      writeWorkspaceIdentity(workspacePath, change)
    },
  }
}

/** Whether a folder holds a workspace of its own; a link to another one's data folder is none. */
export function holdsWorkspace(folder: string): boolean {
  const found = lstatSync(workspaceLayout(folder).dataDir, { throwIfNoEntry: false })
  return found?.isDirectory() === true && hasWorkspaceIdentity(folder)
}

/** Whether a folder has records of a workspace, also of one from before workspaces said anything of themselves. */
export function holdsRecords(folder: string): boolean {
  const { dataDir } = workspaceLayout(folder)
  return lstatSync(dataDir, { throwIfNoEntry: false })?.isDirectory() === true && readdirSync(dataDir).length > 0
}

const identityFrom = (record: Record<string, unknown>, workspacePath: string): WorkspaceIdentity => {
  const identity = IdentitySchema.parse(record)
  return { ...identity, name: identity.name ?? path.basename(path.resolve(workspacePath)) }
}
