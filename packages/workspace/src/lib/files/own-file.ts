import { closeSync, constants, fstatSync, openSync, readlinkSync, realpathSync, type Stats } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'

/** Refuses a link in the last step. Windows has no such flag; there the step is looked at instead. */
export const NO_FOLLOW = constants.O_NOFOLLOW ?? 0
/** Opens without waiting: a pipe in a file's place would hold the caller for ever. */
export const NO_WAIT = constants.O_NONBLOCK ?? 0
export const READ_FLAGS = constants.O_RDONLY | NO_WAIT

/** Opens a regular file for reading, wherever it lies. */
export async function openToRead(file: string, flags: number = READ_FLAGS): Promise<FileHandle> {
  const handle = await open(file, flags)
  try {
    checkFile(await handle.stat(), file)
    return handle
  } catch (error) {
    await handle.close()
    throw error
  }
}

/** The same at once, for any flags; answers the descriptor. */
export function openFileNow(file: string, flags: number): number {
  const descriptor = openSync(file, flags, 0o666)
  try {
    checkFile(fstatSync(descriptor), file)
    return descriptor
  } catch (error) {
    closeSync(descriptor)
    throw error
  }
}

function checkFile(stats: Stats, file: string) {
  if (!stats.isFile()) throw withCode('EISDIR', `${file} is not a file`)
}

/** Where an open file really lies, whatever its path leads to by now. Only Linux says it; elsewhere it is looked for again. */
export const whereIsOpen = (descriptor: number, file: string): string =>
  process.platform === 'linux' ? readlinkSync(`/proc/self/fd/${descriptor}`) : realpathSync.native(file)

/** By which an open file can be opened once more, where the system has such paths; else its own. */
export const pathOfOpen = (descriptor: number, file: string | Buffer): string | Buffer =>
  process.platform === 'linux' ? `/proc/self/fd/${descriptor}` : file

export function withCode(code: string, message: string) {
  return Object.assign(new Error(`${code}: ${message}`), { code })
}

/** The system's code of a thrown failure, such as `ENOENT`. */
export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined
}
