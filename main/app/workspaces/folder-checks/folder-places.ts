import path from 'node:path'

// Folders with a special purpose, by platform. They are names below the home folder or absolute paths.

type PerPlatform<Rows> = { darwin: Rows; linux: Rows; win32: Rows }

/** Other platforms are treated as Linux. */
export function placesForPlatform<Rows>(rows: PerPlatform<Rows>, platform: NodeJS.Platform): Rows {
  return platform === 'darwin' || platform === 'win32' ? rows[platform] : rows.linux
}

/** Folders in the home folder where the app keeps its own data, above all chats' work folders. */
export const HOME_DATA_FOLDER_NAMES = ['.tesselwick']

export const SYSTEM_FOLDERS = (systemDrive: string): PerPlatform<string[]> => ({
  darwin: ['/System', '/Library', '/Applications', '/usr', '/bin', '/sbin', '/opt', '/private/etc', '/private/var/db', '/etc'],
  linux: [
    '/bin',
    '/boot',
    '/dev',
    '/etc',
    '/lib',
    '/lib64',
    '/opt',
    '/proc',
    '/sbin',
    '/snap',
    '/sys',
    '/usr',
    '/var/cache',
    '/var/lib',
    '/var/log',
  ],
  win32: ['Windows', 'Program Files', 'Program Files (x86)', 'ProgramData'].map((name) => `${systemDrive}\\${name}`),
})

/** Folders in which disks are mounted, and how many levels below them a disk can be. */
export const DISK_CONTAINERS: PerPlatform<{ at: string; depth: number }[]> = {
  darwin: [{ at: '/Volumes', depth: 1 }],
  linux: [
    { at: '/run/media', depth: 2 },
    { at: '/media', depth: 2 },
    { at: '/mnt', depth: 1 },
  ],
  win32: [],
}

/** Folders in the home folder where apps keep their data. The exceptions are synced by a service for the person. */
export const APPS_DATA_FOLDERS: PerPlatform<{ at: string[]; except?: string[][] }[]> = {
  darwin: [
    {
      at: ['Library'],
      except: [
        ['Library', 'CloudStorage'],
        ['Library', 'Mobile Documents', 'com~apple~CloudDocs'],
      ],
    },
  ],
  linux: [{ at: ['snap'] }, { at: ['.config'] }, { at: ['.local'] }, { at: ['.cache'] }],
  win32: [{ at: ['AppData'] }],
}

/**
 * Folders that the system creates for the person's own files, by the names that they have unless the system says otherwise. A workspace may
 * go inside them, but shouldn't fill them with the app's files.
 */
const PERSONAL_FOLDERS = ['Desktop', 'Documents', 'Downloads', 'Movies', 'Music', 'Pictures', 'Public', 'Videos']
export const personalFolders = (home: string, paths: typeof path.posix = path) => PERSONAL_FOLDERS.map((name) => paths.join(home, name))

const LIBRARIES: PerPlatform<string[]> = {
  darwin: ['Pictures/Photos Library.photoslibrary', 'Music/Music', 'Music/iTunes', 'Movies/TV'],
  linux: [],
  win32: [],
}
/** Returns photo and media libraries, which belong to other apps. */
export const libraryFolders = (home: string, platform: NodeJS.Platform = process.platform) =>
  placesForPlatform(LIBRARIES, platform).map((place) => path.join(home, place))
