import os from 'node:os'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { hearDisks, isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { MountedFolder, type FolderReach } from './mounted-folder.ts'
import { effectiveFolderAccess } from './folder-access.ts'
import { followClosedThings } from '../following/follow-closed.ts'
import { statsAt } from '../places/host-paths.ts'
import { outputFolderPath } from '../places/output-folder.ts'
import { placePaths, WORK_PLACES } from '../places/places.ts'
import { foldersAreTold } from '../places/told-folders.ts'
import { readPermissionSettings } from '../settings.ts'
import { chatGrants, type Grant } from './chat-grants.ts'
import { givenPaths } from './given.ts'
import { projectFolderPaths } from './project-folders.ts'

/**
 * The folders that a chat can reach, keyed by path, in the order in which the agent is told about them: the home folder and the
 * workspace's, those granted to the chat, those of its project, and those that the settings open to every chat. Computed at each call. The
 * window's own shell reaches only the first two.
 */
export async function folderReach(chatId: string, grants?: readonly Grant[]): Promise<FolderReach> {
  await foldersAreTold()
  const standing = () => [os.homedir(), outputFolderPath()].map(standingFolder)
  if (chatId === WINDOW_ID) {
    await hearDisks()
    await followClosedThings()
    return byPath(standing())
  }
  const settings = readPermissionSettings()
  await hearDisks([...(grants ?? []), ...settings.folders].map(({ path }) => path).concat(givenPaths(settings)))
  await followClosedThings()
  const granted = (grants ?? chatGrants(chatId))
    .filter(({ kind, path }) => kind !== 'file' && !isOnSilentDisk(path))
    .toSorted((one, other) => one.grantedAt.getTime() - other.grantedAt.getTime())
    .map(({ path }) => mountedFolder(`grant:${path}`, path))
  const ofProject = (await projectFolderPaths(chatId)).map(standingFolder)
  return byPath([...standing(), ...granted, ...ofProject, ...foldersOpenToAll().map(standingFolder)])
}

function foldersOpenToAll(): string[] {
  const { folders, places } = readPermissionSettings()
  const chosen = folders.flatMap(({ level, path }) => (level === 'allow' ? [path] : []))
  const open = WORK_PLACES.filter((id) => id !== 'output' && places[id] === 'allow')
  const ofPlaces = open.length === 0 ? [] : placePaths().flatMap(({ id, paths }) => (open.includes(id) ? paths : []))
  return [...chosen, ...ofPlaces].filter((folder) => statsAt(folder)?.isDirectory())
}

const standingFolder = (path: string) => mountedFolder(`folder:${path}`, path)

const mountedFolder = (id: string, path: string): MountedFolder => ({
  access: effectiveFolderAccess({ access: 'read-write', path }),
  id: MountedFolder.IdSchema.parse(id),
  path,
})

function byPath(folders: MountedFolder[]): FolderReach {
  const reach: FolderReach = {}
  for (const folder of folders) reach[folder.path] ??= folder
  return reach
}
