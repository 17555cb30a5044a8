import os from 'node:os'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { renameExclusive } from '../exclusive-rename/exclusive-rename.ts'
import type { FileIdentity } from '../../../base/files/identity.ts'
import { trashThing } from './trash-thing.ts'
import { findTrashed, putTrashedBack } from './trashed.ts'

/** Something that was moved to this computer's trash: where it was, and what identifies it. */
type GoneToTrash = { from: string; identity: FileIdentity }

const thisComputer = () => ({
  environment: process.env,
  home: os.homedir(),
  platform: process.platform,
  userId: process.getuid?.() ?? null,
})

/** Moves a thing to this computer's trash, and returns what identifies it there. */
export async function moveToSystemTrash(thing: Place): Promise<FileIdentity> {
  const { trashItem } = getWorkspaceConfig()
  if (!trashItem) throw new Error('There is no trash on this computer')
  return (await trashThing(thing, { ...thisComputer(), moveToTrash: trashItem })).identity
}

/** Where a thing lies in the trash. Null if it isn't there, or was changed since. */
export const findInTrash = (gone: GoneToTrash): Promise<string | null> => findTrashed({ ...gone, ...thisComputer() })

/** Puts a thing back to where it was. Returns false if it isn't in the trash, or something else has taken its place. */
export async function backFromTrash(gone: GoneToTrash): Promise<boolean> {
  const trashed = await findInTrash(gone)
  if (trashed === null) return false
  try {
    await putTrashedBack({ ...gone, trashed }, process.platform, renameExclusive)
    return true
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false
    throw error
  }
}
