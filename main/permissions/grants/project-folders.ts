import path from 'node:path'
import { joint } from '@tesselwick/shared/joint.ts'
import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { statsAt } from '../places/host-paths.ts'
import { projectsDir } from '../places/output-folder.ts'
import { isAtHome } from './project-homes.ts'
import { readPermissionSettings } from '../settings.ts'

// The folders that the person added to a project on this computer. They are kept in the permission settings. The project's own file is no
// place for them: the agent can change it, and it travels with the workspace.

type Projects = PermissionSettings['projects']

type FiledUnder = (chatId: string) => Promise<{ id: string; name: string; byAgent?: boolean } | undefined>
/** The project that a chat belongs to now. */
export const projectOfChat = joint<FiledUnder>('projectOfChat', async () => undefined)

/** The folder in the workspace of the project that a chat belongs to. */
export async function filedProjectFolder(chatId: string): Promise<string | undefined> {
  const project = await projectOfChat()(chatId)
  return project && path.join(projectsDir(), project.name)
}

/** The folders granted to the chat's project, as far as they exist. */
export async function projectFolderPaths(chatId: string): Promise<string[]> {
  const project = await projectOfChat()(chatId)
  // An agent that moves its own chat into a project must not gain access that way.
  if (!project || project.byAgent) return []
  return foldersOpenedTo(project).filter((folder) => path.isAbsolute(folder) && statsAt(folder))
}

/** The folders that the person opened to a project, unless only its id is the same. */
export function foldersOpenedTo(project: { id: string; name: string }): string[] {
  const folders = everyProjectsFolderPaths(readPermissionSettings().projects).get(project.id) ?? []
  return folders.length && isAtHome(project) ? folders : []
}

/** The folders granted to each project, keyed by project id. */
export const everyProjectsFolderPaths = (projects: Projects): Map<string, string[]> =>
  new Map(Object.entries(projects).map(([id, { folders }]) => [id, folders.map((folder) => folder.path)]))

/** Sets the folders of a project. Folders that it already has keep their date. */
export function projectsWithFolders(projects: Projects, projectId: string, paths: readonly string[], at: Date): Projects {
  const held = Object.hasOwn(projects, projectId) ? (projects[projectId]?.folders ?? []) : []
  const folders = [...new Set(paths)].flatMap((folder) => {
    const known = held.find((each) => each.path === folder)
    if (known) return [known]
    return path.isAbsolute(folder) ? [{ path: folder, addedAt: at }] : []
  })
  const others = Object.entries(projects).filter(([id]) => id !== projectId)
  return Object.fromEntries(folders.length > 0 ? [...others, [projectId, { folders }]] : others)
}

/** Adds folders to a project, after those that it already has. */
export function addedProjectFolders(projects: Projects, projectId: string, paths: readonly string[], at: Date): Projects {
  const held = everyProjectsFolderPaths(projects).get(projectId) ?? []
  return projectsWithFolders(projects, projectId, [...held, ...paths], at)
}
