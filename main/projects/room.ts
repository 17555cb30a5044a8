import { chatById } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import type { ChatPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { bashServices, installBashServices } from '../agent-tools/bash-call/bash-services.ts'
import { installProjectFolders } from '../permissions/grants/project-folders.ts'
import type { Room } from '../room.ts'
import { installVersionPaths } from './file-versions/version-records.ts'
import { keepOriginalOf } from './file-versions/of-turns.ts'
import { memoryCapabilities } from './memories/memory-commands.ts'
import { projectCapabilities } from './projects/project-commands.ts'
import { memories, projectProcedures, type ProjectDrafts } from './procedures.ts'
import { listProjects } from './projects/read-projects.ts'
import { watchProjects } from './projects/watch-projects.ts'

/** `leaveProject` is told of a project that goes; `chatPaths` know how a chat spells its paths. */
export const projectsRoom = ({ chatPaths, ...drafts }: ProjectDrafts & { chatPaths: () => ChatPathServices }) =>
  ({
    procedures: { workspace: { memories, projects: projectProcedures(drafts) } },
    capabilities: [...projectCapabilities, ...memoryCapabilities],
    opens() {
      installProjectFolders({ filedUnder })
      installVersionPaths(chatPaths)
      installBashServices({ ...bashServices(), keepOriginal: keepOriginalOf })
    },
    follows: ({ workspaceConfig }) => watchProjects(workspaceConfig.rootDir),
  }) satisfies Room

async function filedUnder(chatId: string) {
  const id = ChatIdSchema.safeParse(chatId)
  const project = id.success ? (await chatById(id.data))?.project : undefined
  return project === undefined ? undefined : (await listProjects()).find((each) => each.id === project)
}
