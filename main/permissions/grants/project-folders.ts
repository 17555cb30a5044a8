import path from 'node:path'
import { joint } from '@tesselwick/shared/joint.ts'
import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { statsAt } from '../places/host-paths.ts'
import { projectsDir } from '../places/output-folder.ts'
import { permissionSettingsOf, permissionsFileIn, readPermissionSettings } from '../settings.ts'

// The folders that the person put under a project, on this computer. They lie in the permission settings and
// not in the project's own file, which the agent can change and which travels with the workspace.

type Projects = PermissionSettings['projects']

type FiledUnder = (chatId: string) => Promise<{ id: string; name: string; byAgent?: boolean } | undefined>
/** The project that a chat is filed under now. */
export const projectOfChat = joint<FiledUnder>('projectOfChat', async () => undefined)

/** The folder, in the workspace, of the project that a chat is filed under. */
export async function filedProjectFolder(chatId: string): Promise<string | undefined> {
  const project = await projectOfChat()(chatId)
  return project && path.join(projectsDir(), project.name)
}

/** The folders granted under the chat's project that are there. */
export async function projectFolderPaths(chatId: string): Promise<string[]> {
  const project = await projectOfChat()(chatId)
  // An agent that files its own chat must not open folders to itself.
  if (!project || project.byAgent) return []
  const folders = everyProjectsFolderPaths(readPermissionSettings().projects).get(project.id) ?? []
  return folders.filter((folder) => path.isAbsolute(folder) && statsAt(folder))
}

/** The folder paths granted under each project, by the project's id. */
export const everyProjectsFolderPaths = (projects: Projects): Map<string, string[]> =>
  new Map(Object.entries(projects).map(([id, { folders }]) => [id, folders.map((folder) => folder.path)]))

/** The projects with exactly these folders under one of them; those it has keep their moment. */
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

/** The projects with these folders added after those that one of them has. */
export function addedProjectFolders(projects: Projects, projectId: string, paths: readonly string[], at: Date): Projects {
  const held = everyProjectsFolderPaths(projects).get(projectId) ?? []
  return projectsWithFolders(projects, projectId, [...held, ...paths], at)
}

/** The same for a launch step, which runs before the workspace is open. Writes only what is new. */
export function addProjectFoldersSync({
  machineDir,
  paths,
  projectId,
}: {
  machineDir: string
  paths: readonly string[]
  projectId: string
}): void {
  updateJsonRecordSync(permissionsFileIn(machineDir), (record) => {
    const { projects } = permissionSettingsOf(record)
    const changed = addedProjectFolders(projects, projectId, paths, new Date())
    const count = (each: Projects) => each[projectId]?.folders.length ?? 0
    return count(changed) === count(projects) ? undefined : { projects: changed }
  })
}
