import { readFileSync } from 'node:fs'
import os from 'node:os'
import { isAtOrIn, isBelow } from '@tesselwick/shared/host-path-within.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'

/** Something mounted into the computer's folders: a disk, a stick, a network share, or a file system that the computer itself makes up. */
type Mount = {
  /** The folder in which it appears. */
  at: string
  /** Such as "ext4" or "cifs". */
  type: string
  /** Such as "/dev/sdb1" or "//server/share". */
  source: string
  /** Equal for all places in which the same disk appears. */
  disk: string
}

/**
 * Everything that is mounted, in the order of its paths. Reads only the system's own table, never a disk, so this can be asked at any time.
 * Other systems than Linux have no such table: they show their disks in `/Volumes` or by letter.
 */
function mounts(platform: NodeJS.Platform = process.platform): Mount[] {
  if (platform !== 'linux' || process.platform !== 'linux') return []
  return mountsIn(readFileSync('/proc/self/mountinfo', 'utf8'))
}

/** Parses the lines of a mount table, as `proc_pid_mountinfo(5)` describes them. */
export function mountsIn(table: string): Mount[] {
  const found = table.split('\n').flatMap((line): [string, Mount][] => {
    const [own, more] = line.split(' - ')
    const [, , disk, , at] = own.split(' ')
    const [type, source] = more?.split(' ') ?? []
    return at && type ? [[unescaped(at), { at: unescaped(at), type, source: unescaped(source ?? ''), disk }]] : []
  })
  // What was mounted last hides what was there before.
  return [...new Map(found).values()].toSorted((one, other) => (one.at < other.at ? -1 : 1))
}

/** Spaces and the like are written as their octal codes. */
const unescaped = (field: string) => field.replace(/\\([0-7]{3})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 8)))

/** What is mounted somewhere below a folder. Moving or deleting the folder would reach it. */
export const mountedBelow = (folder: string, all: readonly Mount[] = mounts()): Mount[] => all.filter(({ at }) => isBelow(folder, at))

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

/**
 * The person's other disks, sticks and network shares: all but those with the system, its programs or one of the given folders, such as the
 * home folder.
 */
export function otherDisks(holding: readonly string[], all: readonly Mount[] = mounts()): Mount[] {
  const isTheSystems = ({ at }: Mount) =>
    SYSTEM_FOLDERS.some((folder) => isAtOrIn(folder, at) || isAtOrIn(at, folder)) || holding.some((folder) => isAtOrIn(at, folder))
  const own = new Set(all.flatMap((mount) => (isTheSystems(mount) ? [mount.disk] : [])))
  return all.filter((mount) => !MADE_UP.has(mount.type) && !own.has(mount.disk))
}

/** The same for the open workspace: its disk and that of the app aren't other disks either. */
export function personsDisks(homes: readonly string[] = [os.homedir()]): Mount[] {
  const { appPlaces = [], rootDir } = getWorkspaceConfig()
  return otherDisks([...homes, os.tmpdir(), '/tmp', rootDir, ...appPlaces])
}

/** Whether a place is on another disk than the system's, as far as its path and the mounted disks tell. */
export function isOnOtherDisk(place: string, disks: readonly string[], platform: NodeJS.Platform = process.platform): boolean {
  if (platform === 'darwin') return isBelow('/Volumes', place, platform)
  if (platform === 'win32') return !isAtOrIn(`${process.env['SystemDrive'] ?? 'C:'}\\`, place, platform)
  return disks.some((disk) => isAtOrIn(disk, place, platform))
}
