import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { lastKnownFolders } from '../../../permissions/places/known-folders.ts'
import { passwordPlaces, signInPlaces, startupPaths } from '../../../permissions/places/closed-to-agents.ts'
import {
  APPS_DATA_FOLDERS,
  DISK_CONTAINERS,
  HOME_DATA_FOLDER_NAMES,
  personalFolders,
  placesForPlatform,
  SYSTEM_FOLDERS,
} from './folder-places.ts'
import { pathKey, spelling } from './path-key.ts'

export type PlaceRefusal = 'home' | 'own-data' | 'other-workspace'
export type PlaceWarning = 'around-home' | 'personal' | 'temporary' | 'sign-ins' | 'system' | 'drive' | 'apps-data'
/** Why a workspace can't be in a folder, or a warning about it. */
export type FolderConcern = { kind: 'refused'; reason: PlaceRefusal } | { kind: 'warning'; reason: PlaceWarning }

export type FolderFacts = {
  home: string
  platform: NodeJS.Platform
  userDataDir: string
  /** The folder from which the app runs. */
  installDir: string
  otherWorkspaces: string[]
  temporaryDirs: string[]
  /** Places with keys and passwords, and those from which programs start when the person logs in. */
  signInDirs: string[]
  /** The person's own folders as the system names them, in whatever language and place. */
  knownFolders?: readonly string[]
  systemDrive?: string
}

/** Checks a folder by its path alone, for any platform. */
export function folderConcern(folder: string, facts: FolderFacts): FolderConcern | undefined {
  const {
    home,
    platform,
    userDataDir,
    installDir,
    otherWorkspaces,
    temporaryDirs,
    signInDirs,
    knownFolders = [],
    systemDrive = 'C:',
  } = facts
  const { paths, key, within } = spelling(platform)
  const isIn = (outer: string) => within(folder, outer)
  const refused = (reason: PlaceRefusal): FolderConcern => ({ kind: 'refused', reason })
  const warning = (reason: PlaceWarning): FolderConcern => ({ kind: 'warning', reason })

  if (key(folder) === key(home)) return refused('home')
  const own = [userDataDir, installDir, ...HOME_DATA_FOLDER_NAMES.map((name) => paths.join(home, name))]
  if (own.some(isIn)) return refused('own-data')
  if (otherWorkspaces.some((other) => isIn(other) || within(other, folder))) return refused('other-workspace')

  if (within(home, folder)) return warning('around-home')
  if ([...personalFolders(home, paths), ...knownFolders].some((personal) => key(personal) === key(folder))) return warning('personal')
  if (temporaryDirs.some(isIn)) return warning('temporary')
  if (signInDirs.some(isIn)) return warning('sign-ins')
  if (placesForPlatform(SYSTEM_FOLDERS(systemDrive), platform).some(isIn)) return warning('system')
  const isRoot = paths.dirname(paths.resolve(folder)) === paths.resolve(folder)
  if (isRoot || isDiskTop(folder, platform)) return warning('drive')

  const isHidden = key(paths.dirname(paths.resolve(folder))) === key(home) && paths.basename(folder).startsWith('.')
  const isAppsData = placesForPlatform(APPS_DATA_FOLDERS, platform).some(({ at, except = [] }) => {
    const synced = except.map((names) => paths.join(home, ...names))
    return isIn(paths.join(home, ...at)) && !synced.some((place) => isIn(place) && key(place) !== key(folder))
  })
  return within(userDataDir, folder) || isHidden || isAppsData ? warning('apps-data') : undefined
}

/** Whether a folder lies where disks appear, so that it is one or holds some. */
export function isDiskTop(folder: string, platform: NodeJS.Platform) {
  return placesForPlatform(DISK_CONTAINERS, platform).some(({ at, depth }) => {
    const below = hostPathWithin(at, folder, platform)
    return below !== null && below.split('/').filter(Boolean).length <= depth
  })
}

type ConcernHere = {
  folder: string
  home?: string
  otherWorkspaces: string[]
  temporaryDirs?: string[]
  userDataDir: string
}

/** Like `folderConcern`, for a folder on this computer. Links are resolved before paths are compared. */
export function folderConcernHere({
  folder,
  home = homedir(),
  otherWorkspaces,
  temporaryDirs = systemTemporaryDirs(),
  userDataDir,
}: ConcernHere) {
  return folderConcern(pathKey(folder), {
    home: pathKey(home),
    platform: process.platform,
    userDataDir: pathKey(userDataDir),
    installDir: pathKey(installDirOf(process.execPath, process.platform)),
    otherWorkspaces: otherWorkspaces.map(pathKey),
    temporaryDirs: temporaryDirs.map(pathKey),
    signInDirs: [signInPlaces, passwordPlaces, startupPaths].flatMap((placesIn) => placesIn(home, process.platform, [])).map(pathKey),
    knownFolders: lastKnownFolders(home).map(pathKey),
    systemDrive: process.env.SystemDrive || undefined,
  })
}

const HOLDING_OTHER_FILES: ReadonlySet<string | undefined> = new Set<FolderConcern['reason']>(['home', 'around-home', 'personal', 'drive'])

/**
 * Whether a workspace has its folder for itself. Otherwise the person has other files there, such as all their documents. Only complete once
 * the system has been asked for `knownFolders`.
 */
export const hasFolderForItself = (folder: string, given: Pick<ConcernHere, 'home' | 'userDataDir'>): boolean =>
  !HOLDING_OTHER_FILES.has(folderConcernHere({ ...given, folder, otherWorkspaces: [] })?.reason)

const systemTemporaryDirs = () => (process.platform === 'win32' ? [tmpdir()] : [tmpdir(), '/tmp', '/var/tmp', '/var/folders'])

/** Returns the folder from which the app runs. On macOS this is the outermost app bundle around the program. */
export function installDirOf(executable: string, platform: NodeJS.Platform): string {
  const { paths } = spelling(platform)
  if (platform === 'darwin') {
    const names = executable.split(path.posix.sep)
    const bundle = names.findIndex((name, place) => place > 0 && name.endsWith('.app'))
    if (bundle > 0) return names.slice(0, bundle + 1).join(path.posix.sep)
  }
  return paths.dirname(executable)
}
