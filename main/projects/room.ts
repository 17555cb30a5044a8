/*
 * Connects projects to the rest of the app. On opening a workspace it starts settling project
 * homes, and while following one it runs four followers that are stopped together. It also answers
 * which project a chat is filed under, by joining the chat's session with the current list of
 * projects.
 */
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { captureFor } from '../base/capture-exception.ts'
import { followPlaces } from '../base/files/moves.ts'
import { projectOfChat } from '../permissions/grants/project-folders.ts'
import { followProjectHome, settleProjectHomes } from '../permissions/grants/project-homes.ts'
import type { Room } from '../room.ts'
import { versionPaths } from '../file-versions/version-records.ts'
import { chatEnds } from './chats/trash-chat.ts'
import { memoryCapabilities } from '../memories/memory-commands.ts'
import { projectCapabilities } from './projects/project-commands.ts'
import { memories, projectProcedures, type ProjectDrafts } from './procedures.ts'
import { listProjects, readProjectsNow } from './projects/read-projects.ts'
import { followProjectIds } from './projects/follow-project-ids.ts'
import { followProjectsPutBack } from './projects/return-to-project.ts'
import { watchProjects } from './projects/watch-projects.ts'

export const projectsRoom = (drafts: ProjectDrafts) =>
  ({
    procedures: { workspace: { memories, projects: projectProcedures(drafts) } },
    capabilities: [...projectCapabilities, ...memoryCapabilities],
    needs: [chatEnds, versionPaths],
    gives: [projectOfChat.from(filedUnder)],
    opens({ rootDir }) {
      // The projects are handed over as a function, so they are read when it is called. Nothing
      // waits for the promise: a rejection is captured and doesn't hold up the opening.
      settleProjectHomes(() => readProjectsNow(rootDir)).catch(captureFor('projects'))
    },
    follows({ workspaceConfig: { rootDir } }) {
      const stops = [
        watchProjects(rootDir),
        followProjectIds(rootDir, drafts.moveProjectDrafts),
        followProjectsPutBack(drafts.returnProjectDrafts),
        followPlaces((from, to) => followProjectHome({ from, to })),
      ]
      return () => stops.forEach((stop) => stop())
    },
  }) satisfies Room

/**
 * Each step needs the one before: an id that doesn't parse, a chat without a session or a failed
 * read all end in undefined.
 */
async function filedUnder(chatId: string) {
  const id = ChatIdSchema.safeParse(chatId).data
  const sessionId = id && sessionOfChat(id)
  const session = sessionId && (await ChatReads.session({ chatId: id, sessionId }))
  if (!session?.ok || session.value.project === undefined) return undefined
  const { project: filed, projectByAgent = false } = session.value
  // The session keeps just the project's id. Its name comes from the current list, so a renamed
  // project is given its present name and one that is no longer listed gives undefined.
  const project = (await listProjects()).find((each) => each.id === filed)
  return project && { id: project.id, name: project.name, byAgent: projectByAgent }
}
