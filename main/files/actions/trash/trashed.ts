import { rm } from 'node:fs/promises'
import path from 'node:path'
import { osConventionsFor } from '../../../../src/shared/os-conventions.ts'
import type { ExclusiveRename } from '../exclusive-rename/exclusive-rename.ts'
import { identityOf, isSameThing } from '../identity.ts'
import type { TrashEntry } from '../journal.ts'
import { refuseFolderGone } from '../undo/undo-placing.ts'
import { UndoRefusedError } from '../undo/undo-refused.ts'
import { candidatesIn, trashFoldersFor, type TrashAsked } from './trash-folders.ts'
import { isSameWrittenPlace, recordOf, trashRecordOf } from './trash-records.ts'

export type Trashed = Pick<TrashEntry, 'from' | 'identity' | 'trashed'>

/** Finds what the system just moved to its trash; null when it is in none that the app knows, or became another thing on the way. */
export async function findTrashed(asked: TrashAsked): Promise<string | null> {
  for (const folder of await trashFoldersFor(asked))
    for await (const { at } of candidatesIn(folder, asked.from, asked.platform))
      if (await isStillTrashed(at, asked, asked.platform)) return at
  return null
}

/** Whether a thing lies in the trash as it was put there. */
async function isStillTrashed(
  trashed: string,
  { from, identity }: Pick<Trashed, 'from' | 'identity'>,
  platform: NodeJS.Platform,
): Promise<boolean> {
  if (!isSameThing(await identityOf(trashed).catch(() => null), identity)) return false
  if (!recordOf(trashed, platform)) return true
  const record = await trashRecordOf(trashed, platform)
  return record !== undefined && isSameWrittenPlace(record.from, from, platform)
}

/** Throws what keeps a thing from coming back. Whether its old place is free is for the caller to judge. */
export async function refuseTrashedBack(entry: Trashed, platform: NodeJS.Platform): Promise<void> {
  const name = `“${path.basename(entry.from)}”`
  const { inFileManager, trash } = osConventionsFor(platform)
  if (entry.trashed === null)
    throw new UndoRefusedError(
      `Tesselwick couldn't find ${name} in the ${trash}. You can put it back from there ${inFileManager}.`,
      'for good',
    )
  if (!(await isStillTrashed(entry.trashed, entry, platform)))
    throw new UndoRefusedError(`${name} is no longer in the ${trash}.`, 'for good')
  await refuseFolderGone(entry.from, stillInTrash(platform))
}

export const stillInTrash = (platform: NodeJS.Platform): string => `It is still in the ${osConventionsFor(platform).trash}.`

/** Why a thing did not come back, when nobody knows more. */
export const trashedNotBack = ({ from }: Pick<Trashed, 'from'>, platform: NodeJS.Platform): string =>
  `${path.basename(from)} could not be put back. Look for it in the ${osConventionsFor(platform).trash}.`

/** Moves a thing back to where it was, unless something has its place by now, and has the trash forget it. */
export async function putTrashedBack(
  entry: Trashed & { trashed: string },
  platform: NodeJS.Platform,
  rename: ExclusiveRename,
): Promise<void> {
  const record = recordOf(entry.trashed, platform)
  await rename(entry.trashed, entry.from)
  // It is back either way; a trash leaves out records of what it does not hold.
  if (record) await rm(record, { force: true }).catch(() => {})
}
