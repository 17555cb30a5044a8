import { z } from 'zod'
import type { OtherKeys } from '../../../packages/shared/src/other-keys.ts'

export const PROJECTS_FOLDER_NAME = 'Projects'
/** In a project's folder: its id. It stays with the folder when the person gives that another name. */
export const PROJECT_ID_FILE_NAME = '.tesselwick-project'

const text = z.string().min(1).optional()

/** Everything of a project but its name and words, which are its folder's. */
export const ProjectRecordSchema = z.object({
  about: text,
  color: text,
  /** In UTC, to the second. */
  created: z.string(),
  emoji: text,
  icon: text,
  /** The project of an earlier version that it continues. */
  legacyId: text,
  retired: z.literal(true).optional(),
})
export type ProjectRecord = z.infer<typeof ProjectRecordSchema>

export type Project = Omit<ProjectRecord, 'created'> & {
  id: string
  name: string
  created: Date
  instructions?: string
  /** What other programs keep in its instructions file. */
  others?: OtherKeys
  /** Granted to its chats on this computer. */
  folders?: { path: string }[]
  /** It was found before any device could write its record. */
  unsaved?: true
}
