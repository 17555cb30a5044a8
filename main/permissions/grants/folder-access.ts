import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { homeDataLayout, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../places/host-paths.ts'
import type { MountedFolder } from './mounted-folder.ts'

/**
 * The access that a chat really gets to a folder. A folder that belongs to the app's own data or contains it is read-only, whatever was
 * granted. A workspace's data inside a folder doesn't matter here, because the rules close that data separately.
 */
export function effectiveFolderAccess({ access, path }: Pick<MountedFolder, 'access' | 'path'>): MountedFolder['access'] {
  if (access !== 'read-write') return 'read-only'
  const { homeDataDir, userDataDir, workDir, workspaceDataDir } = appDataFolders()
  const places = [path, userDataDir, workspaceDataDir, homeDataDir, workDir].map((folder) => canonicalizeThroughMissing(folder))
  const [folder, userData, workspaceData, homeData, work] = places
  // If one of these paths can't be resolved, grant no write access.
  if (!folder || !userData || !workspaceData || !homeData || !work) return 'read-only'
  const isOwnData =
    isAtOrIn(userData, folder) ||
    isAtOrIn(folder, userData) ||
    isAtOrIn(workspaceData, folder) ||
    (isAtOrIn(homeData, folder) && !isAtOrIn(work, folder))
  return isOwnData ? 'read-only' : 'read-write'
}

/** Where the app keeps its own data: on this computer, in the workspace, and in the home folder. */
export function appDataFolders() {
  const { rootDir, userDataDir } = getWorkspaceConfig()
  const home = homeDataLayout()
  return { userDataDir, workspaceDataDir: workspaceLayout(rootDir).dataDir, homeDataDir: home.dataDir, workDir: home.workDir }
}
