import { statfsSync } from 'node:fs'
import os from 'node:os'

/** Makes other programs wait before they open a file to write to it, or shorten it. */
export type FileLeases = {
  /** Returns false if the disk has no leases, the file is another account's, or a program is writing to it. */
  take: (descriptor: number, file: string) => boolean
  /** Whether a program waits for the lease to end. */
  isAsked: (descriptor: number) => boolean
  end: (descriptor: number) => void
}

/** The signal that tells of a waiting program. Linux's own choice would end this process if nobody listened. */
export const LEASE_SIGNAL = 'SIGURG'

/**
 * The numbers of ext4, XFS, Btrfs, F2FS, ZFS, tmpfs and overlays. On a network disk, removing a file that is open leaves another one, which
 * keeps programs from removing the folder.
 */
const LOCAL_DISKS = new Set([0xef53, 0x58465342, 0x9123683e, 0xf2f52010, 0x2fc12fc1, 0x01021994, 0x794c7630])

const [SET_SIGNAL, SET_LEASE, GET_LEASE] = [10, 1024, 1025]
const [READING, NONE] = [0, 2]

type Ffi = {
  dlopen(library: string, definitions: object): { functions: { fcntl: (descriptor: number, command: number, value: number) => number } }
}

/** Node.js has no call for leases, so this calls the system's own library. The thread has to be started with `--experimental-ffi`. */
export function fileLeases(): FileLeases | undefined {
  if (process.platform !== 'linux') return undefined
  try {
    const ffi = process.getBuiltinModule('node:ffi') as unknown as Ffi
    const { fcntl } = ffi.dlopen('libc.so.6', { fcntl: { arguments: ['int32', 'int32', 'int32'], return: 'int32' } }).functions
    return {
      take: (descriptor, file) =>
        LOCAL_DISKS.has(statfsSync(file).type) &&
        fcntl(descriptor, SET_SIGNAL, os.constants.signals[LEASE_SIGNAL]) === 0 &&
        fcntl(descriptor, SET_LEASE, READING) === 0,
      isAsked: (descriptor) => fcntl(descriptor, GET_LEASE, 0) !== READING,
      end: (descriptor) => void fcntl(descriptor, SET_LEASE, NONE),
    }
  } catch {
    return undefined // The thread or the system's library has no such call.
  }
}
