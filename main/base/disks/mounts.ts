import { existsSync, readdirSync } from 'node:fs'
import os from 'node:os'
import { hostPathWithin, isAtOrIn, isBelow } from '@tesselwick/shared/host-path-within.ts'
import { awayMounts, mountOf, mounts, type Mount } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'

/** The disk that holds a path. Links on the way have to be followed first. Undefined where a path doesn't tell. */
export function diskOf(real: string): Pick<Mount, 'at' | 'type'> | undefined {
  if (process.platform !== 'darwin') return mountOf(real)
  const [at] = /^\/Volumes\/[^/]+/.exec(real) ?? []
  return at !== undefined && existsSync(at) ? { at, type: '' } : undefined
}

/** File systems that store the numbers of their files. Others give out new ones when they are mounted. */
const NUMBERING = new Set('apfs bcachefs btrfs ext2 ext3 ext4 f2fs hfs hfsplus jfs nfs nfs4 ntfs3 reiserfs tmpfs xfs zfs'.split(' '))

/** Whether a disk's files can be known by their numbers at any later time. The computer's own disk has no type where no table tells it. */
export const keepsFileNumbers = (disk: Pick<Mount, 'type'> | undefined): boolean => !disk || NUMBERING.has(disk.type)

/** File systems that are no disk, stick or share of the person's. A type that isn't known here counts as one. */
const MADE_UP = new Set(
  (
    'autofs binfmt_misc bpf cgroup cgroup2 configfs debugfs devpts devtmpfs efivarfs fuse.lxcfs fuse.portal fuse.snapfuse ' +
    'fusectl hugetlbfs mqueue nsfs overlay proc pstore ramfs rpc_pipefs securityfs selinuxfs squashfs sysfs tmpfs tracefs'
  ).split(' '),
)
/** Where the system and its programs are. */
const SYSTEM_FOLDERS = (
  '/bin /boot /dev /etc /gnu /lib /lib64 /nix /opt /proc /sbin /snap /sys /usr ' +
  '/var/cache /var/lib /var/log /var/snap /var/spool /var/tmp'
).split(' ')

const isMadeUp = ({ type }: Mount) => MADE_UP.has(type)

/** The disks, sticks and shares that are mounted below some folders. Leaves out those with a hidden folder on the way. */
export function shownDisks(folders: readonly string[], all: readonly Mount[] = mounts()): Mount[] {
  const isShownIn = (folder: string, at: string) => isBelow(folder, at) && !hostPathWithin(folder, at)?.includes('/.')
  return all.filter((mount) => !isMadeUp(mount) && folders.some((folder) => isShownIn(folder, mount.at)))
}

/**
 * The person's other disks, sticks and network shares: all but those with the system, its programs or one of the given folders, such as the
 * home folder.
 */
export function otherDisks(holding: readonly string[], all: readonly Mount[] = mounts()): Mount[] {
  const isTheSystems = ({ at }: Mount) =>
    SYSTEM_FOLDERS.some((folder) => isAtOrIn(folder, at) || isAtOrIn(at, folder)) || holding.some((folder) => isAtOrIn(at, folder))
  const own = new Set(all.flatMap((mount) => (isTheSystems(mount) ? [mount.disk] : [])))
  return all.filter((mount) => !isMadeUp(mount) && !own.has(mount.disk))
}

/** The same for the open workspace: its disk and that of the app aren't other disks either. */
export function personsDisks(homes: readonly string[] = [os.homedir()], all: readonly Mount[] = mounts()): Mount[] {
  const { appPlaces = [], rootDir } = getWorkspaceConfig()
  return otherDisks([...homes, os.tmpdir(), '/tmp', rootDir, ...appPlaces], all)
}

/**
 * The empty folders that the person's unplugged disks have left. What is written there is hidden once the disk is back. One with something in
 * it may have become an ordinary folder.
 */
export function leftByDisks(): string[] {
  const away = awayMounts()
  const left = away.length ? personsDisks(undefined, [...mounts(), ...away]).filter((disk) => away.includes(disk)) : []
  return left.flatMap(({ at }) => (isEmptyFolder(at) ? [at] : []))
}

function isEmptyFolder(at: string) {
  try {
    return readdirSync(at).length === 0
  } catch {
    // It went with its disk, as those that the system makes for sticks.
    return false
  }
}

/** Whether a place is on another disk than the system's, as far as its path and the mounted disks tell. */
export function isOnOtherDisk(place: string, disks: readonly string[], platform: NodeJS.Platform = process.platform): boolean {
  if (platform === 'darwin') return isBelow('/Volumes', place, platform)
  if (platform === 'win32') return !isAtOrIn(`${process.env['SystemDrive'] ?? 'C:'}\\`, place, platform)
  return disks.some((disk) => isAtOrIn(disk, place, platform))
}
