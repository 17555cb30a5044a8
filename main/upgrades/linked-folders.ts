import path from 'node:path'
import {
  MEMORY_FOLDER_NAME,
  PRIVATE_FOLDER_NAME,
  SKILLS_FOLDER_NAME,
  workspaceLayout,
} from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { PROJECTS_FOLDER_NAME } from '../projects/projects/project.ts'
import { readLinks } from './entries.ts'
import { APPS_FOLDER_NAME, CHATS_FOLDER_NAME, TOP_LEVEL_DRAFTS_FOLDER_NAME, TOPICS_FOLDER_NAME } from './old-names.ts'

/** The folders at a workspace's top that upgrades move things out of or into. */
const MOVED_BETWEEN: ReadonlySet<string> = new Set([
  APPS_FOLDER_NAME,
  CHATS_FOLDER_NAME,
  'Files',
  MEMORY_FOLDER_NAME,
  PRIVATE_FOLDER_NAME,
  PROJECTS_FOLDER_NAME,
  SKILLS_FOLDER_NAME,
  TOP_LEVEL_DRAFTS_FOLDER_NAME,
  TOPICS_FOLDER_NAME,
])

/**
 * The links in the places that upgrades move things between. In a workspace from elsewhere, they could take the person's own files away,
 * or put a program where the system starts it.
 */
export function linkedFolders(rootDir: string): string[] {
  const { dataDir } = workspaceLayout(rootDir)
  const atTop = readLinks(rootDir).filter((name) => MOVED_BETWEEN.has(name))
  return [...atTop.map((name) => path.join(rootDir, name)), ...readLinks(dataDir).map((name) => path.join(dataDir, name))]
}
