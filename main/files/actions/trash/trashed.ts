import { rm } from 'node:fs/promises'
import path from 'node:path'
import { osConventionsFor } from '../../../../src/shared/os-conventions.ts'
import type { ExclusiveRename } from '../exclusive-rename/exclusive-rename.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from '../../../base/files/identity.ts'
import { refuseIfFolderGone, UndoRefusedError } from '../undo/undo-refused.ts'
import { candidatesIn, trashFoldersFor, type TrashAsked } from './trash-folders.ts'
import { isSameWrittenPlace, recordOf, trashRecordOf } from './trash-records.ts'

/**
 * A thing that went to the trash. `trashed` is where it was found there, null if it wasn't. `back` is where it belongs now; absent if its
 * folder is still where it was. `isDeleted`: there was no trash for it, and the person agreed to delete it.
 */
export type Trashed = { from: string; back?: string; identity: FileIdentity; trashed: string | null; isDeleted?: boolean }

/** Finds what the system just moved to its trash. Returns null if it is in no trash that the app knows, or was changed on the way. */
export async function findTrashed(asked: TrashAsked): Promise<string | null> {
  const folders = await trashFoldersFor(asked)
  // It mostly keeps its name, and reading the records of a full trash takes long.
  for (const folder of folders) {
    const likely = path.join(folder, path.basename(asked.from))
    if (await isStillTrashed(likely, asked, asked.platform)) return likely
  }
  for (const folder of folders)
    for await (const { at } of candidatesIn(folder, asked.from, asked.platform))
      if (await isStillTrashed(at, asked, asked.platform)) return at
  return null
}

/** Whether a thing is still in the trash as it was put there. */
async function isStillTrashed(
  trashed: string,
  { from, identity }: Pick<Trashed, 'from' | 'identity'>,
  platform: NodeJS.Platform,
): Promise<boolean> {
  if (!isSameFileIdentity(await identityOf(trashed).catch(() => null), identity)) return false
  if (!recordOf(trashed, platform)) return true
  const record = await trashRecordOf(trashed, platform)
  return record !== undefined && isSameWrittenPlace(record.from, from, platform)
}

/** Throws if a thing can't come back from the trash. The caller has to check whether its old place is free. */
export async function refuseTrashedBack(entry: Trashed, platform: NodeJS.Platform): Promise<void> {
  const name = `“${path.basename(entry.from)}”`
  const { inFileManager, trash } = osConventionsFor(platform)
  if (entry.isDeleted) throw new UndoRefusedError(`${name} has been deleted for good.`, 'for good')
  if (entry.trashed === null)
    throw new UndoRefusedError(
      `Tesselwick couldn't find ${name} in the ${trash}. You can put it back from there ${inFileManager}.`,
      'for good',
    )
  if (!(await isStillTrashed(entry.trashed, entry, platform)))
    throw new UndoRefusedError(`${name} is no longer in the ${trash}.`, 'for good')
  await refuseIfFolderGone(entry.back ?? entry.from, stillInTrash(platform))
}

export const stillInTrash = (platform: NodeJS.Platform): string => `It is still in the ${osConventionsFor(platform).trash}.`

/** Why a thing did not come back, if there is no better reason. */
export const trashedNotBack = ({ from }: Pick<Trashed, 'from'>, platform: NodeJS.Platform): string =>
  `${path.basename(from)} could not be put back. Look for it in the ${osConventionsFor(platform).trash}.`

/** Moves a thing back to where it was, unless its place is taken, and removes its record from the trash. */
export async function putTrashedBack(
  entry: Trashed & { trashed: string },
  platform: NodeJS.Platform,
  rename: ExclusiveRename,
): Promise<void> {
  const record = recordOf(entry.trashed, platform)
  await rename(entry.trashed, entry.back ?? entry.from, 'restored')
  // The thing is back either way, and a trash ignores records of things that it no longer holds.
  if (record) await rm(record, { force: true }).catch(() => {})
}
