import { existsSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { FileIdentity } from '../../base/files/identity.ts'
import { backFromTrash, findInTrash } from '../../files/actions/trash/system-trash.ts'
import { holdShared } from '../../shell/file-system/shared-folder.ts'
import { PROJECT_ID_FILE_NAME, type Project } from './project.ts'
import { projectsFolderIn } from './read-projects.ts'

/** A project whose folder is gone, and what identified the folder on this computer. */
type Gone = Pick<Project, 'id' | 'name'> & { identity: FileIdentity }

const folderOf = ({ name }: Pick<Project, 'name'>) => path.join(projectsFolderIn(getWorkspaceConfig().rootDir), name)

export const isProjectInTrash = async (gone: Gone): Promise<boolean> =>
  (await findInTrash({ from: folderOf(gone), identity: gone.identity })) !== null

/** Puts a project's folder back from the trash, with its id. Returns whether it is back. */
export async function bringProjectBack(gone: Gone): Promise<boolean> {
  const from = folderOf(gone)
  if (!(await backFromTrash({ from, identity: gone.identity }))) return false
  using folder = holdShared(getWorkspaceConfig().rootDir, from)
  // A folder gets its id file only after a while.
  if (!existsSync(folder.at(PROJECT_ID_FILE_NAME))) replaceFileSync(folder.at(PROJECT_ID_FILE_NAME), `${gone.id}\n`)
  publisher.publish('projects.changed', null)
  return true
}
