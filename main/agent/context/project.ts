import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { listProjects, projectsFolderIn } from '../../projects/projects/read-projects.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { noteReading } from '../turn-changes/late-changes.ts'
import { INSTRUCTIONS_BUDGET } from '../notes/texts/standing.ts'
import { isReallyEmpty, partsAfter } from './told.ts'

/** Instructions are stored with every message. The extra characters show that a text is longer than what is told, even if a gap follows. */
const KEPT_CHARACTERS = INSTRUCTIONS_BUDGET + 100

/** Tells which project the chat is filed under. Stored with every message, but the agent reads it only when it changed. */
export const createProjectPart: ContextPartMaker = async ({ chatId, history, sessionId }) => {
  // A task belongs to its chat's project.
  const session = await ChatReads.session({ chatId, sessionId: sessionOfChat(chatId) ?? sessionId })
  if (!session.ok) return []
  const filed = session.value.project
  const project = filed === undefined ? undefined : (await listProjects()).find(({ id }) => id === filed)
  // What can't be read now hasn't changed as far as anybody knows.
  const isUnknown = project ? project.unread : filed !== undefined && !(await isReallyEmpty(projectsFolderIn(getWorkspaceConfig().rootDir)))
  const last = isUnknown ? partsAfter(history, ['project']).at(-1) : undefined
  if (last && last.data.project?.id === filed) return [{ type: 'data-project', data: last.data }]
  if (!project) return [{ type: 'data-project', data: { project: null } }]
  const { about, emoji, id, instructions, name } = project
  noteReading({ projects: [project] })
  const reached = project.folders?.length ? new Set(Object.values(await folderReach(chatId)).map(({ path }) => path)) : undefined
  const folders = project.folders?.flatMap(({ path }) => (reached?.has(path) ? path : [])) ?? []
  return [
    {
      type: 'data-project',
      data: {
        project: {
          id,
          name,
          ...(about && { about }),
          ...(emoji && { emoji }),
          ...(instructions && { instructions: startOfText(instructions.trim(), KEPT_CHARACTERS) }),
          ...(folders.length > 0 && { folders }),
        },
      },
    },
  ]
}
