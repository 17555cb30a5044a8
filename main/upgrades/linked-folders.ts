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

/** The folders at the top of a workspace between which upgrades move files. */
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

export type FoundLinks = {
  areAny: boolean
  /** Whether none of these folders at the top of the workspace is a link, so that files can safely be moved between them. */
  areNoneAt: (...names: string[]) => boolean
  /** The links because of which something wasn't upgraded. */
  inTheWay: ReadonlySet<string>
}

/**
 * Looks for links in the places between which upgrades move files. Such a link could take away the person's own files, or put a program
 * where the system starts it. In a workspace from elsewhere, any link may have that purpose. In the person's own one, an agent could have
 * created some at the top, but most are the person's, so only moves through them are skipped.
 */
export function lookForLinks({ isTrusted, rootDir }: { isTrusted: boolean; rootDir: string }): FoundLinks {
  const { dataDir } = workspaceLayout(rootDir)
  const inData = readLinks(dataDir).map((name) => path.join(dataDir, name))
  const atTop = readLinks(rootDir).filter((name) => MOVED_BETWEEN.has(name))
  const inTheWay = new Set<string>()
  return {
    areAny: inData.length + atTop.length > 0,
    areNoneAt(...names) {
      const held = atTop
        .filter((name) => !isTrusted || name === PRIVATE_FOLDER_NAME || names.includes(name))
        .map((name) => path.join(rootDir, name))
      for (const link of [...held, ...inData]) inTheWay.add(link)
      return held.length + inData.length === 0
    },
    inTheWay,
  }
}
