import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { moving, type Move } from '../../../base/files/moves.ts'
import { PLACING_PREFIX } from '../../../base/files/passing-names.ts'
import { atPersonsPlace } from '../../../permissions/places/persons-place.ts'
import type { TrashReplaced } from '../../finder-placing/execute.ts'
import { removeStaging, type Leftovers } from '../../finder-placing/leftovers.ts'
import { renameExclusive } from '../exclusive-rename/exclusive-rename.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from '../../../base/files/identity.ts'
import type { FileActionServices } from '../services.ts'
import { trashFoldersFor } from './trash-folders.ts'
import { findTrashed, putTrashedBack, type Trashed } from './trashed.ts'

type TrashServices = Pick<FileActionServices, 'environment' | 'home' | 'moveToTrash' | 'platform' | 'userId'> & { by?: Move['by'] }

/**
 * Moves a thing to the system's trash and finds it there, so that it can come back.
 */
export async function trashThing(thing: Place, services: TrashServices): Promise<Trashed> {
  const { at, real: from } = thing
  const identity = await identityOf(at)
  if (!identity) throw Object.assign(new Error(`ENOENT: trash '${from}'`), { code: 'ENOENT' })
  const [trash] = await trashFoldersFor({ ...services, from, identity })
  // Without any trash folder, the system says so itself.
  const likely = path.join(trash ?? services.home, path.basename(from))
  return moving(
    { from, to: likely, kind: 'trashed', by: services.by ?? 'person' },
    () => trashNow(thing, identity, services),
    ({ trashed }) => trashed ?? likely,
  )
}

async function trashNow(thing: Place, identity: FileIdentity, services: TrashServices): Promise<Trashed> {
  // The system's error is about the whole request, which is one thing here. Its cause says why.
  const { at, real: from } = thing
  await services.moveToTrash(thing).catch((error: Error) => {
    throw error.cause ?? error
  })
  // Some systems answer before they are done, and some report success even if the person was asked and declined.
  if (isSameFileIdentity(await identityOf(at), identity)) throw new Error('it could not be moved to the trash')
  const trashed = await findTrashed({ ...services, from, identity }).catch(() => null)
  return { from, identity, trashed }
}

/** Moves a thing to the trash to make room for another one of the same name. */
export const trashReplaced =
  (services: TrashServices): TrashReplaced =>
  async (at) => {
    const thing = await atPersonsPlace(at, (place) => trashThing(place, services))
    return {
      inTrash: thing.trashed,
      async putBack() {
        if (thing.trashed === null) throw new Error('It was not found in the Trash')
        await putTrashedBack({ ...thing, trashed: thing.trashed }, services.platform, renameExclusive)
      },
    }
  }

/**
 * Deletes a thing for good to make room for another one, because there is no trash and the person agreed. It stays beside its place until
 * the other one is there.
 */
export const deleteReplaced =
  (leftovers: Leftovers): TrashReplaced =>
  async (at) => {
    const aside = path.join(path.dirname(at), `${PLACING_PREFIX}${randomUUID()}`)
    // If the app ends before the other one is in place, the next start puts it back.
    leftovers.add({ identity: null, kind: 'replaced', path: aside, place: at })
    try {
      await renameExclusive(at, aside, 'trashed')
    } catch (error) {
      leftovers.remove(aside)
      throw error
    }
    return {
      inTrash: null,
      async putBack() {
        await renameExclusive(aside, at, 'restored')
        leftovers.remove(aside)
      },
      async deleteNow() {
        leftovers.add({ identity: null, kind: 'staging', path: aside })
        // If this fails, the next start tries again.
        await removeStaging(aside).then(
          () => leftovers.remove(aside),
          () => leftovers.giveUp(aside),
        )
      },
    }
  }
