import { z } from 'zod'
import type { OtherKeys } from '../../../packages/shared/src/other-keys.ts'

export const PROJECTS_FOLDER_NAME = 'Projects'
/** The file in a project's folder that contains its id. It keeps the project the same when the person renames the folder. */
export const PROJECT_ID_FILE_NAME = '.tesselwick-project'

const text = z.string().min(1).optional()

/** Everything about a project except its name and instructions, which are in its folder. */
export const ProjectRecordSchema = z.object({
  about: text,
  color: text,
  /** In UTC, to the second. */
  created: z.string(),
  emoji: text,
  icon: text,
  /** The id of the earlier version's project that this one continues. */
  legacyId: text,
  retired: z.literal(true).optional(),
})
export type ProjectRecord = z.infer<typeof ProjectRecordSchema>

/** `closed`: this account may not read them. */
export type UnreadReason = 'away' | 'closed'

export type Project = Omit<ProjectRecord, 'created'> & {
  id: string
  name: string
  created: Date
  instructions?: string
  /** What other programs store in the project's instructions file. */
  others?: OtherKeys
  /** The folders that its chats may use on this computer. */
  folders?: { path: string }[]
  /** The permissions can't be read, and these folders are among them. */
  hasUnknownFolders?: true
  /** Why its instructions, which are there, can't be read now. Until they can, nothing about the project changes. */
  unread?: UnreadReason
  /** Folders that a sync service left at its former names, because they were changed on one computer while it was renamed on another. */
  leftAt?: string[]
  /** Set if the project was found before this device could write its record. */
  unsaved?: true
}
