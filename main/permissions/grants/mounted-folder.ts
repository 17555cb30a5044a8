import { z } from 'zod'

const MountedFolderIdSchema = z.string().min(1).brand('MountedFolderId')
export const MountedFolder = { IdSchema: MountedFolderIdSchema }
/** A folder that a chat reaches on this computer. */
export type MountedFolder = { access: 'read-write' | 'read-only'; id: z.infer<typeof MountedFolderIdSchema>; path: string }
/** Keyed by host path, in the order in which the agent is told about them. */
export type FolderReach = Record<string, MountedFolder>
