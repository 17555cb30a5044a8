import { lstatSync, type Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { confirmOpen, openPlace, pathOfHeld, type Place } from './held-folder.ts'
import { NO_FOLLOW, openToRead, READ_FLAGS, whereIsOpen, withCode } from './own-file.ts'

// Reads files that agents may have swapped for links to others. The file is opened first, and judged by where it really lies. Whoever reads
// or copies it then uses what is open, and never looks its name up again.

declare const JUDGED: unique symbol

/** A file that is open for reading and was judged. Declare it with `await using`, which closes it at the end of the block. */
export type JudgedFile = AsyncDisposable & {
  readonly [JUDGED]: 'file'
  handle: FileHandle
  /** Where it lay when it was judged. */
  real: string
  /** What was known of it when it was opened. */
  stats: Stats
  /** Leads to exactly this file for as long as it is open, even if it loses its name, and in the app's other processes too. */
  at: string
}

type Judging = {
  /** Throws if the file at this real path may not be read. */
  judge: (real: string) => void
  /** Set to false to refuse a link in the last step. */
  follow?: boolean
  mostBytes?: number
}

/**
 * Opens a file for reading, wherever its path leads. Throws if `judge` does, or if it is not a regular file. This is the way to read or copy
 * what agents can put somewhere or swap.
 */
export async function openJudged(hostPath: string, { follow = true, judge, mostBytes }: Judging): Promise<JudgedFile> {
  const { handle, real } = await openNamed(hostPath, READ_FLAGS | (follow ? 0 : NO_FOLLOW), mostBytes)
  try {
    judge(real)
    await confirmOpen(real, handle)
    return await judgedFile(handle, real)
  } catch (error) {
    await handle.close()
    throw error
  }
}

/** Opens the file at a place for reading. Refuses links. */
export async function openFileAt(place: Place): Promise<JudgedFile> {
  const handle = await openPlace(place, READ_FLAGS)
  try {
    const file = await judgedFile(handle, place.real)
    if (!file.stats.isFile()) throw withCode('EISDIR', `${place.real} is not a file`)
    return file
  } catch (error) {
    await handle.close()
    throw error
  }
}

/**
 * Opens a file once more. Only for the path of an open file, even without a name, or of the app's own. On the person's other disks, agents can
 * write beside the latter, so links aren't followed.
 */
export const openAgain = async (at: string): Promise<JudgedFile> =>
  judgedFile(await openToRead(at, IS_OPEN.test(at) ? READ_FLAGS : READ_FLAGS | NO_FOLLOW), at)
const IS_OPEN = /^\/proc\/\w+\/fd\/\d+$/

const judgedFile = async (handle: FileHandle, real: string) =>
  ({
    handle,
    real,
    stats: await handle.stat(),
    at: pathOfHeld(handle.fd, real),
    [Symbol.asyncDispose]: (): PromiseLike<void> => handle.close(),
  }) as JudgedFile

/** How often another file may take the name just as it is opened, as when an editor saves. */
const MOST_TRIES = 10
/** Linux adds this to the path of an open file that has lost its name. Rules know nothing of such a path. */
const NAMELESS = ' (deleted)'

async function openNamed(hostPath: string, flags: number, mostBytes?: number): Promise<{ handle: FileHandle; real: string }> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const handle = await openToRead(hostPath, flags, mostBytes)
    const real = whereIsOpen(handle.fd, hostPath)
    if (!real.endsWith(NAMELESS) || lstatSync(real, { throwIfNoEntry: false })) return { handle, real }
    await handle.close()
  }
  throw withCode('ENOENT', `${hostPath} keeps being replaced`)
}
