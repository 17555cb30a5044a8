import { closeSync, constants, fstatSync, openSync, readlinkSync, realpathSync, writeSync, type Stats } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import { inBytes } from './path-bytes.ts'

/** Makes opening fail if the path's last part is a link. Windows has no such flag, so there the caller must check. */
export const NO_FOLLOW = constants.O_NOFOLLOW ?? 0
/** Opens without waiting. Otherwise a pipe in place of a file would block the caller for ever. */
export const NO_WAIT = constants.O_NONBLOCK ?? 0
export const READ_FLAGS = constants.O_RDONLY | NO_WAIT

/** As many links in a row as operating systems follow. */
export const MAX_LINKS = 40

/** Opens a file for reading. Throws if the path leads to anything but a regular file, or if the file is larger than `mostBytes`. */
export async function openToRead(file: string, flags: number = READ_FLAGS, mostBytes = Infinity): Promise<FileHandle> {
  const handle = await open(file, flags)
  try {
    checkFile(await handle.stat(), file, mostBytes)
    return handle
  } catch (error) {
    await handle.close()
    throw error
  }
}

/** Like `openToRead`, but synchronous and for any flags. Returns the descriptor. */
export function openFileNow(file: string, flags: number, mostBytes = Infinity): number {
  const descriptor = openSync(inBytes(file), flags, 0o666)
  try {
    checkFile(fstatSync(descriptor), file, mostBytes)
    return descriptor
  } catch (error) {
    closeSync(descriptor)
    throw error
  }
}

function checkFile(stats: Stats, file: string, mostBytes: number) {
  if (!stats.isFile()) throw withCode('EISDIR', `${file} is not a file`)
  if (stats.size > mostBytes) throw withCode('EFBIG', `${file} is too large`)
}

/**
 * The real path of an open file, even if its original path now leads elsewhere. Only Linux can tell; other systems look the path up again.
 */
export const whereIsOpen = (descriptor: number, file: string): string =>
  process.platform === 'linux' ? readlinkSync(`/proc/self/fd/${descriptor}`) : realpathSync.native(file)

/** A path by which to open an open file a second time. On systems without such paths, the file's own path. */
export const pathOfOpen = (descriptor: number, file: string | Buffer): string | Buffer =>
  process.platform === 'linux' ? `/proc/self/fd/${descriptor}` : file

export function withCode(code: string, message: string) {
  return Object.assign(new Error(`${code}: ${message}`), { code })
}

/** The operating system's code in an error, such as `ENOENT`. */
export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined
}

/** Writes all of the bytes, for which a pipe or a nearly full disk needs several calls. */
export function writeWhole(descriptor: number, bytes: Uint8Array): void {
  for (let written = 0; written < bytes.length;) written += writeSync(descriptor, bytes, written)
}
