import { randomUUID } from 'node:crypto'
import { constants, statSync } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import path from 'node:path'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf, NO_FOLLOW, NO_WAIT, openToRead } from '@tesselwick/workspace/lib/files/own-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { readRefusalOf } from '../disk/refusals.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { fittingName } from '../../base/files/fitting-name.ts'
import { holds, replaceRead } from '../../base/files/replace-read.ts'
import { overwriteFile } from './cut-off-writes.ts'
import { whileNoted } from '../../base/files/unfinished-writes.ts'

// Call both only for files on disks that have just answered, since they block if a disk does.

/** Runs work on a file after all other work on the same file, whatever path leads to it. */
export const oneWriterAt = <Answer>(at: string, work: () => Promise<Answer>): Promise<Answer> => inTurn(realFile(at), work)

/** A value that changes whenever a file is written or replaced; undefined while there is none. */
export function fileStampOf(at: string): string | undefined {
  const found = statSync(at, { bigint: true, throwIfNoEntry: false })
  return found && [found.ino, found.size, found.mtimeNs, found.ctimeNs].join()
}

type Writing = {
  /** The permissions for a file that has to be created. */
  mode: number | undefined
  /** What the file held when it had this stamp. Undefined if there was none. */
  read: Uint8Array | undefined
  stamp: string | undefined
}

/**
 * Writes one of the person's files completely or not at all. Returns false without writing if the file no longer has the given stamp. A
 * link keeps leading to its file, and the file keeps its permissions, attributes and other names. The new text is on the disk before it
 * replaces the old one, so a power loss leaves one of them.
 */
export function writeWhole(given: string, bytes: Uint8Array, writing: Writing): Promise<boolean> {
  return atPersonsPlace(given, (place) => writeAt(place, bytes, writing), { follow: true })
}

async function writeAt(place: Place, bytes: Uint8Array, { mode, read, stamp }: Writing): Promise<boolean> {
  const { at: target, real } = place
  const before = await stat(target).catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  })
  // Replacing a file would get around its write protection, so check that first.
  if (before) await access(target, constants.W_OK)
  const mark = randomUUID().slice(0, 8)
  const name = fittingName(path.basename(target), (fitting) => `.${fitting}.${mark}.tmp`)
  const like = before ?? (mode === undefined ? undefined : { mode })
  const mayReplace = () => fileStampOf(target) === stamp
  const temporary = path.join(path.dirname(target), name)
  // A new file would take only one of the names, and the others would keep the old text.
  if (before && before.nlink > 1) return writeInto({ at: target, real }, bytes, mayReplace)
  try {
    const isAsRead = read ? holds(read) : () => false
    return await whileNoted(path.join(path.dirname(real), name), () => replaceRead(place, bytes, { isAsRead, like, mayReplace, temporary }))
  } catch (error) {
    if (!before || !isFolderClosed(error)) throw error
    return writeInto({ at: target, real }, bytes, mayReplace)
  }
}

/**
 * Whether nothing can be added to the folder. It may belong to another account or be read-only, while the file itself can still be written.
 */
const isFolderClosed = (error: unknown) =>
  readRefusalOf(error) !== undefined || codeOf(error) === 'EROFS' || (codeOf(error) === 'EBUSY' && process.platform !== 'win32')

async function writeInto({ at, real }: Pick<Place, 'at' | 'real'>, next: Uint8Array, mayReplace: () => boolean): Promise<boolean> {
  const file = await openToRead(at, constants.O_RDWR | NO_FOLLOW | NO_WAIT)
  try {
    const old = await file.readFile()
    if (!mayReplace()) return false
    await overwriteFile({ file, next, old, real })
    return true
  } finally {
    await file.close()
  }
}

/** The real path of a file, whatever links lead to it. */
export const realFile = (at: string): string => canonicalizeThroughMissing(at) ?? path.resolve(at)
