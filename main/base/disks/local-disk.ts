import { statfsSync, type PathLike } from 'node:fs'

/** ext4, XFS, Btrfs, F2FS, ZFS, tmpfs and overlays. */
const LOCAL_DISKS = new Set([0xef53, 0x58465342, 0x9123683e, 0xf2f52010, 0x2fc12fc1, 0x01021994, 0x794c7630])

/** Whether this surely is a Linux computer's own disk, and not one of a server. Throws if nothing is there. */
export const isOnLocalDisk = (at: PathLike): boolean => process.platform === 'linux' && LOCAL_DISKS.has(statfsSync(at).type)
