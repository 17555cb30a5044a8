import { wayBelow } from '@tesselwick/shared/host-path-within.ts'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import { normalized } from './normalized-path.ts'
import type { OperatingSystem } from './os-conventions.ts'

// Folders that nobody wants to rename, duplicate, move or delete: a disk's root, the system's folders, the home folder and what the system
// creates in it, and the places where disks and cloud drives appear. Only looks at paths, so that windows and the main process come to the
// same result. Which folders are closed to agents is another matter (`closed-to-agents.ts`).

export type ProtectionFacts = {
  /** The path of the home folder, in its system's notation. */
  home: string
  os: OperatingSystem
  /** Where the computer keeps the folders for documents, pictures and so on, if they have other names or are elsewhere. */
  knownFolders?: readonly string[] | undefined
  /** The folders in which disks, sticks and shares are mounted, where the system has a table of them. */
  mounts?: readonly string[] | undefined
}

const listOf = (names: string) => names.split(', ')
type Rows = Readonly<Record<OperatingSystem, readonly string[]>>

/** Only these folders themselves are protected. Their content belongs to the person. */
const EXACT: Rows = {
  mac: listOf(
    '/, /Applications, /Applications/Utilities, /Library, /Network, /Users, /Users/Shared, /Volumes, /cores, ' +
      '/home, /opt, /private, /private/tmp, /private/var, /private/var/folders, /private/var/tmp, /tmp, /usr, ' +
      '/usr/local, /var',
  ),
  windows: [],
  linux: listOf(
    '/, /dev, /dev/shm, /home, /media, /mnt, /opt, /root, /run, /run/media, /run/user, /srv, /tmp, /usr, ' +
      '/usr/local, /var, /var/lib, /var/log, /var/tmp',
  ),
}

/** Created by the system in the home folder. */
const HOME: Rows = {
  mac: listOf(
    '.Trash, Applications, Desktop, Documents, Downloads, Library, Movies, Music, Pictures, Public, ' +
      'Library/CloudStorage, Library/Mobile Documents, Public/Drop Box',
  ),
  windows: listOf(
    '3D Objects, AppData, AppData\\Local, AppData\\LocalLow, AppData\\Roaming, Contacts, Desktop, Documents, ' +
      'Downloads, Favorites, Links, Music, OneDrive, Pictures, Saved Games, Searches, Videos',
  ),
  linux: listOf(
    '.cache, .config, .local, .local/share, .local/share/Trash, Desktop, Documents, Downloads, Music, Pictures, ' +
      'Public, Templates, Videos, snap',
  ),
}

/** Folders of the system, including everything in them. On Windows, on any drive. */
const INSIDE: Rows = {
  mac: listOf(
    '/System, /bin, /dev, /etc, /sbin, /private/etc, /private/var/db, /private/var/root, /usr/bin, /usr/lib, ' +
      '/usr/libexec, /usr/sbin, /usr/share, /usr/standalone',
  ),
  windows: ['\\$Recycle.Bin', '\\Boot', '\\EFI', '\\Recovery', '\\System Volume Information', '\\Windows'],
  linux: listOf(
    '/bin, /boot, /etc, /lib, /lib32, /lib64, /libx32, /proc, /sbin, /snap, /sys, /dev/block, /dev/char, ' +
      '/dev/disk, /dev/mapper, /dev/pts, /run/dbus, /run/lock, /run/systemd, /run/udev, /usr/bin, /usr/include, ' +
      '/usr/lib, /usr/lib32, /usr/lib64, /usr/libexec, /usr/sbin, /usr/share',
  ),
}

/**
 * Disks and cloud drives appear in these folders, up to `depth` levels below. What is in a mounted disk is the person's, unless all shares
 * are in one mount.
 */
const ATTACHED: Readonly<Record<OperatingSystem, readonly { parent: string; depth: number; sharesMount?: true }[]>> = {
  mac: [
    { parent: '/Volumes', depth: 1 },
    { parent: '~/Library/CloudStorage', depth: 1 },
    { parent: '~/Library/Mobile Documents', depth: 1 },
  ],
  windows: [],
  linux: [
    { parent: '/mnt', depth: 1 },
    // Each account has its own folder for its disks.
    { parent: '/media', depth: 2 },
    { parent: '/run/media', depth: 2 },
    { parent: '/run/user', depth: 3, sharesMount: true },
  ],
}

const WINDOWS_ANY_DRIVE = listOf(
  '\\Documents and Settings, \\PerfLogs, \\Program Files, \\Program Files (x86), \\ProgramData, \\Users, ' +
    '\\Users\\All Users, \\Users\\Default, \\Users\\Public',
)

/** Whether a path can't be changed because it belongs to the system, is a disk, or is one of the standard folders in the home folder. */
export function isProtectedFolder(path: string, { home, knownFolders = [], mounts = [], os }: ProtectionFacts): boolean {
  const separator = os === 'windows' ? '\\' : '/'
  const keyOf = KEY_OF[os]
  const homeKey = keyOf(home)
  const inHome = (name: string) => keyOf(homeKey + separator + name)
  const at = normalized(path, os)
  const isAtOrIn = (folder: string, place: string) => wayBelow(folder, place, separator) !== undefined
  if (at === homeKey || EXACT[os].some((one) => at === keyOf(one)) || HOME[os].some((name) => at === inHome(name))) return true
  if ([...knownFolders, ...mounts].some((folder) => at === keyOf(folder))) return true
  if (os !== 'windows') {
    if (INSIDE[os].some((one) => isAtOrIn(keyOf(one), at))) return true
    return ATTACHED[os].some(({ depth, parent, sharesMount }) => {
      const above = parent.startsWith('~/') ? inHome(parent.slice(2)) : keyOf(parent)
      const below = wayBelow(above, at, separator)
      if (!below || below.split(separator).length > depth) return false
      return sharesMount || !mounts.some((mount) => isAtOrIn(above, keyOf(mount)) && isAtOrIn(keyOf(mount), at))
    })
  }
  if (at.startsWith(inHome('onedrive - ').trimEnd()) && /^onedrive - [^\\]*$/.test(at.slice(homeKey.length + 1))) return true
  const withoutDrive = at.replace(/^[a-z]:/, '')
  if (WINDOWS_ANY_DRIVE.some((one) => withoutDrive === one.toLowerCase())) return true
  if (INSIDE.windows.some((one) => isAtOrIn(one.toLowerCase(), withoutDrive))) return true
  return /^(?:[a-z]:|\\\\[^\\]+\\[^\\]+)\\$/.test(at)
}

/** Caches the normalized paths of the folders above and the home folder, since thousands of paths may be checked at once. */
const KEY_OF = {
  linux: onceEach((folder) => normalized(folder, 'linux')),
  mac: onceEach((folder) => normalized(folder, 'mac')),
  windows: onceEach((folder) => normalized(folder, 'windows')),
}

/** What is mounted somewhere below a folder. Whatever happens to the folder would happen to that disk too. */
export function mountedBelow(path: string, { mounts = [], os }: Pick<ProtectionFacts, 'mounts' | 'os'>): string | undefined {
  const at = normalized(path, os)
  return mounts.find((mount) => wayBelow(at, KEY_OF[os](mount), os === 'windows' ? '\\' : '/'))
}

export const PROTECTED_FOLDER_REASON = 'This folder belongs to your computer, so you can’t rename or delete it.'
