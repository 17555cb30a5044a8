import { randomUUID } from 'node:crypto'
import { constants, statSync } from 'node:fs'
import { access, open, stat } from 'node:fs/promises'
import path from 'node:path'
import { atPlace, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { readRefusalOf } from '../disk/refusals.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { fittingName } from '../../base/files/fitting-name.ts'
import { whileNoted, writeOver } from './cut-off-writes.ts'

// Both are for files on disks that have just answered: they wait where a disk makes them wait.

/** Runs work on a file in its turn among all work on that file, whatever links and spellings lead to it. */
export const oneWriterAt = <Answer>(at: string, work: () => Promise<Answer>): Promise<Answer> => inTurn(realFile(at), work)

/** Changes whenever a file is written or another one takes its place; nothing while there is none. */
export function stampOf(at: string): string | undefined {
  const found = statSync(at, { bigint: true, throwIfNoEntry: false })
  return found && [found.ino, found.size, found.mtimeNs, found.ctimeNs].join()
}

type Writing = {
  /** What a file that is made anew may have done with it. */
  mode: number | undefined
  stamp: string | undefined
}

/**
 * Writes one of the person's files whole or not at all: not when it has another stamp by now than the given one, which the answer
 * tells. A link goes on leading to its file, and the file keeps its permissions. It is not flushed: saving is quick, and after a power
 * loss the old text may be back.
 */
export function writeWhole(given: string, bytes: Uint8Array, writing: Writing): Promise<boolean> {
  const write = (place: Place) => writeAt(place, bytes, writing)
  // The stamp tells a file from every other one, whatever leads to it.
  if (writing.stamp !== undefined) return atPlace(given, { follow: true, judge: () => {} }, write)
  return atPersonsPlace(given, write, { follow: true })
}

async function writeAt({ at: target, real }: Place, bytes: Uint8Array, { mode, stamp }: Writing): Promise<boolean> {
  const before = await stat(target).catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  })
  // A new file may take the place of one that the person protected, which is not what they protected it for.
  if (before) await access(target, constants.W_OK)
  const mark = randomUUID().slice(0, 8)
  const name = fittingName(path.basename(target), (fitting) => `.${fitting}.${mark}.tmp`)
  const like = before ?? (mode === undefined ? undefined : { mode })
  const mayReplace = () => stampOf(target) === stamp
  const temporary = path.join(path.dirname(target), name)
  try {
    return await whileNoted(path.join(path.dirname(real), name), () =>
      replaceFile(target, bytes, { flush: false, like, mayReplace, temporary }),
    )
  } catch (error) {
    if (!before || !isFolderClosed(error)) throw error
    return writeInto({ at: target, real }, bytes, mayReplace)
  }
}

/** The folder may be another account's or on a disk that is only read, and take nothing new, while the file itself may be written. */
const isFolderClosed = (error: unknown) =>
  readRefusalOf(error) !== undefined || codeOf(error) === 'EROFS' || (codeOf(error) === 'EBUSY' && process.platform !== 'win32')

async function writeInto({ at, real }: Pick<Place, 'at' | 'real'>, next: Uint8Array, mayReplace: () => boolean): Promise<boolean> {
  const file = await open(at, constants.O_RDWR | NO_FOLLOW)
  try {
    const old = await file.readFile()
    if (!mayReplace()) return false
    await writeOver({ file, next, old, real })
    return true
  } finally {
    await file.close()
  }
}

/** The file itself, whatever links lead to it. */
export const realFile = (at: string): string => canonicalizeThroughMissing(at) ?? path.resolve(at)
