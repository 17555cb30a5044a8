import { closeSync, constants, fstatSync, lstatSync, mkdirSync, openSync, type Stats } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'

/** Refuses a link in the last step. Windows has no such flag; there the step is looked at instead. */
export const NO_FOLLOW = constants.O_NOFOLLOW ?? 0
/** Opens without waiting: a pipe in a file's place would hold the caller for ever. */
export const NO_WAIT = constants.O_NONBLOCK ?? 0
export const READ_FLAGS = constants.O_RDONLY | NO_WAIT

type Place = {
  /** Nothing from this folder itself downwards may be a link. */
  folder: string
}

/**
 * Fails unless every step from `folder` down to `dir` is a real folder, so that no link in between
 * can lead a read or a write elsewhere. With `make`, missing steps are made.
 */
export function ownFolder({ dir, folder, make = false }: Place & { dir: string; make?: boolean }): void {
  const below = hostPathWithin(folder, dir)
  if (below === null) throw new Error(`${dir} is not in ${folder}`)
  let step = path.resolve(folder)
  if (make) mkdirSync(path.dirname(step), { recursive: true })
  checkFolder(step, make)
  for (const name of below.split('/')) {
    if (!name) continue
    step = path.join(step, name)
    checkFolder(step, make)
  }
}

/** Opens a file for the caller's flags and answers its descriptor; refuses links on the way and in its place. */
export function openOwnFile({ file, flags, folder, make }: Place & { file: string; flags: number; make?: boolean }): number {
  ownFolder({ dir: path.dirname(file), folder, make })
  refuseLink(file)
  const descriptor = openSync(file, flags | NO_FOLLOW | NO_WAIT, 0o666)
  try {
    checkFile(fstatSync(descriptor), file)
    return descriptor
  } catch (error) {
    closeSync(descriptor)
    throw error
  }
}

/** The same for reading; a file that must first be downloaded is waited for off the main thread. */
export async function openOwnFileToRead({ file, folder }: Place & { file: string }): Promise<FileHandle> {
  ownFolder({ dir: path.dirname(file), folder })
  refuseLink(file)
  return openToRead(file, READ_FLAGS | NO_FOLLOW)
}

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

function checkFolder(step: string, make: boolean) {
  let found = lstatSync(step, { throwIfNoEntry: !make })
  if (!found) {
    // Another process may make it at the same moment; what counts is what is there afterwards.
    try {
      mkdirSync(step)
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error
    }
    found = lstatSync(step)
  }
  if (found.isSymbolicLink()) throw withCode('ELOOP', `${step} is a symbolic link`)
  if (!found.isDirectory()) throw withCode('ENOTDIR', `${step} is not a folder`)
}

function refuseLink(file: string) {
  if (!NO_FOLLOW && lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) throw withCode('ELOOP', `${file} is a symbolic link`)
}

function checkFile(stats: Stats, file: string) {
  if (!stats.isFile()) throw withCode('EISDIR', `${file} is not a file`)
}

function withCode(code: string, message: string) {
  return Object.assign(new Error(`${code}: ${message}`), { code })
}

/** The system's code of a thrown failure, such as `ENOENT`. */
export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined
}
