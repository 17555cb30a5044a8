import { chatById } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { installProjectFolders } from '../permissions/grants/project-folders.ts'
import type { Room } from '../room.ts'
import { memoryCapabilities } from './memories/memory-commands.ts'
import { projectCapabilities } from './projects/project-commands.ts'
import { memories, projectProcedures, type ProjectDrafts } from './procedures.ts'
import { listProjects } from './projects/read-projects.ts'
import { watchProjects } from './projects/watch-projects.ts'

/** `drafts` is told of a project that goes. */
export const projectsRoom = (drafts: ProjectDrafts) =>
  ({
    procedures: { workspace: { memories, projects: projectProcedures(drafts) } },
    capabilities: [...projectCapabilities, ...memoryCapabilities],
    opens: () => installProjectFolders({ filedUnder }),
    follows: ({ workspaceConfig }) => watchProjects(workspaceConfig.rootDir),
  }) satisfies Room

async function filedUnder(chatId: string) {
  const id = ChatIdSchema.safeParse(chatId)
  const project = id.success ? (await chatById(id.data))?.project : undefined
  return project === undefined ? undefined : (await listProjects()).find((each) => each.id === project)
}
