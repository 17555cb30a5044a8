import { constants } from 'node:fs'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import type { HeldPath, Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { link, mkdir, open, rename, rmdir, unlink } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { moving, type Move } from '../../../base/files/moves.ts'
import { thisMac } from '../../../base/mac/mac-services.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from '../../../base/files/identity.ts'
import { entriesAt } from '../../../permissions/places/host-paths.ts'
import { atPersonsPlace } from '../../../permissions/places/persons-place.ts'
import { createRenameAtOnce, type RenameAtOnce } from './rename-at-once.ts'

export type ExclusiveRename = (from: string, to: string, kind?: Move['kind']) => Promise<void>
type HeldRename = (from: Place, to: Place, kind?: Move['kind']) => Promise<void>

type RenameServices = { renameAtOnce: RenameAtOnce; platform?: NodeJS.Platform }

const ofThisSystem: RenameServices = { renameAtOnce: process.platform === 'darwin' ? thisMac.renameExclusive : createRenameAtOnce() }

/** Like `renameExclusive`, for places that the caller holds and has judged. */
export const renameHeld: HeldRename = createHeldRename(ofThisSystem)

/**
 * Gives a thing a name that nothing has, on the same disk. Rejects with EEXIST when the name is taken, also by an empty folder or by
 * what appeared a moment ago, and with EXDEV when the new place is on another disk. Tells everything that follows moves.
 */
export const renameExclusive: ExclusiveRename = createExclusiveRename(ofThisSystem)

/** Both names are looked up in the very folders that the person sees there. */
export function createExclusiveRename(services: RenameServices): ExclusiveRename {
  const renameThere = createHeldRename(services)
  return (given, wanted, kind) => atPersonsPlace(given, (from) => atPersonsPlace(wanted, (to) => renameThere(from, to, kind)))
}

function createHeldRename({ renameAtOnce, platform = process.platform }: RenameServices): HeldRename {
  return (from, to, kind = 'moved') => moving({ from: from.real, to: to.real, kind, by: 'person' }, () => renameNow(from.at, to.at))

  async function renameNow(from: HeldPath, to: HeldPath): Promise<void> {
    const thing = await identityOf(from)
    if (!thing) throw failure('ENOENT', from)
    if (await isItsOtherSpelling(from, to, thing)) return rename(from, to)
    if (await renameAtOnce(from, to)) return
    const there = await identityOf(to)
    if (there) {
      // The rename was done, and only its answer was lost.
      if (isSameFileIdentity(there, thing) && !(await identityOf(from))) return
      throw failure('EEXIST', to)
    }
    const found = await lstat(from)
    if (found.isDirectory()) return renameFolder(from, to, platform)
    // Elsewhere, a second name for a link would be a second name for the file it leads to.
    if ((found.isFile() || platform === 'linux') && (await renameByLink(from, to))) return
    await renameOverReserved(from, to)
  }
}

/** Whether both names are the same on this disk, like "Plan" and "plan" where case is ignored. Two names of one file are not. */
async function isItsOtherSpelling(from: HeldPath, to: HeldPath, thing: FileIdentity): Promise<boolean> {
  if (from === to) return true
  const [one, other] = [from, to].map((at) => path.basename(at).normalize('NFC').toLowerCase())
  if (one !== other || !isSameFileIdentity(await identityOf(to), thing)) return false
  const [folder, otherFolder] = await Promise.all([from, to].map((at) => identityOf(`${path.dirname(at)}/.`)))
  if (!isSameFileIdentity(folder, otherFolder)) return false
  const names = (await entriesAt(path.dirname(to))).map(({ name }) => name)
  return !(names.includes(path.basename(from)) && names.includes(path.basename(to)))
}

/** For disks that can't refuse a taken name when they rename. Every disk that supports hard links refuses a taken name for them. */
async function renameByLink(from: HeldPath, to: HeldPath): Promise<boolean> {
  try {
    await link(from, to)
  } catch (error) {
    if (cannotLink(error)) return false
    throw error
  }
  try {
    await unlink(from)
  } catch (error) {
    await unlink(to).catch(() => {}) // If this fails too, the file has both names, and nothing is lost.
    throw error
  }
  return true
}

/** Either the disk has no hard links, or this is Linux and another account owns the file. */
const cannotLink = (error: unknown) => ['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EMLINK', 'EINVAL'].includes(codeOf(error) ?? '')

/** Takes the name with an empty folder first. Making a folder fails if the name is taken, and a folder can be renamed over an empty one. */
async function renameFolder(from: HeldPath, to: HeldPath, platform: NodeJS.Platform): Promise<void> {
  // Windows never renames over a folder.
  if (platform === 'win32') return rename(from, to)
  await mkdir(to)
  try {
    await rename(from, to)
  } catch (error) {
    await rmdir(to).catch(() => {}) // Something has been added to the folder.
    throw codeOf(error) === 'ENOTEMPTY' ? failure('EEXIST', to) : error
  }
}

/** Does the same for a file, on the few disks that support neither way. */
async function renameOverReserved(from: HeldPath, to: HeldPath): Promise<void> {
  await (await open(to, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, 0o666)).close()
  try {
    await rename(from, to)
  } catch (error) {
    const left = await lstat(to).catch(() => undefined)
    if (left?.size === 0) await unlink(to)
    throw error
  }
}

const failure = (code: string, at: string) =>
  Object.assign(new Error(`${code}: ${code === 'EEXIST' ? 'something has this name' : 'nothing is there'}, '${at}'`), { code })
