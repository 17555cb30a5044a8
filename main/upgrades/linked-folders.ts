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

export type FoundLinks = {
  areAny: boolean
  /** Whether things can be moved between these folders at the workspace's top without a link that leads them elsewhere. */
  areNoneAt: (...names: string[]) => boolean
  /** The links for which something was left as it is. */
  inTheWay: ReadonlySet<string>
}

/**
 * Looks for links in the places that upgrades move things between. They could take the person's own files away, or put a program where the
 * system starts it. In a workspace from elsewhere any of them may be meant for that. In the person's own one an agent can make some at the
 * top, but most are the person's, and hold up only what would go through them.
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
