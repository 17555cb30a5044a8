import path from 'node:path'
import { trashCopy } from '../../finder-placing/leftovers.ts'
import type { ExclusiveRename } from '../exclusive-rename/exclusive-rename.ts'
import { identityOf, isFreeFor, isSameFileIdentity, type FileIdentity } from '../identity.ts'
import type { MadeThing, MovedThing } from '../journal.ts'
import { whyFailed, whyShut } from '../why-failed.ts'
import { UndoRefusedError } from './undo-refused.ts'

export type UndoServices = {
  rename: ExclusiveRename
  /** The system's own move to the trash. */
  trash: (at: string) => Promise<unknown>
}

/** `already` means that somebody had undone it by hand. `path` is where a restored thing is now. */
export type Undone = { already: boolean; path: string | null }

/** Undoes a whole copy or move into a folder, or none of it. */
export async function undoPlacing(
  { made, moved = [] }: { made: readonly MadeThing[]; moved?: readonly MovedThing[] },
  { rename, trash }: UndoServices,
): Promise<Undone> {
  for (const { from, identity, to } of moved) {
    await refuseChanged(to, identity, 'moved')
    await refuseIfFolderGone(from)
    await refuseTaken(from, identity)
  }
  for (const { identity, path: at } of made) await refuseChanged(at, identity, 'copied')

  const done: MovedThing[] = []
  const putBackAndRefuse = async (error: unknown, at: string, to = at): Promise<never> => {
    const stuck: string[] = []
    for (const { from, to: place } of done.toReversed()) await rename(from, place).catch(() => stuck.push(from))
    const why = `${(await whyShut(path.dirname(to))) ?? (await whyFailed(error, at))}.`
    if (!stuck.length) throw new UndoRefusedError(`Undo stopped partway, so everything was put back as it was: ${why}`, 'for now')
    throw new UndoRefusedError(`Undo stopped partway, and ${namesOf(stuck)} couldn’t be put back: ${why}`, 'for now')
  }
  for (const thing of moved) {
    await rename(thing.to, thing.from).catch((error: unknown) => putBackAndRefuse(error, thing.to, thing.from))
    done.push(thing)
  }
  // Trashing comes last, since it can't be taken back. If the first copy can't go, everything is put back.
  const stays: { at: string; error: unknown }[] = []
  for (const [index, { path: at }] of made.entries())
    await trashCopy(at, trash).catch((error: unknown) => (index === 0 ? putBackAndRefuse(error, at) : stays.push({ at, error })))
  if (stays.length) {
    const why = await whyFailed(stays[0].error, stays[0].at)
    throw new UndoRefusedError(`${namesOf(stays.map(({ at }) => at))} couldn’t be moved to the trash: ${why}.`, 'for good')
  }
  return { already: false, path: moved[0]?.from ?? null }
}

const namesOf = (places: readonly string[]) => places.map((at) => `“${path.basename(at)}”`).join(', ')

/** Refuses for good if the thing is no longer the one that the action left. */
export async function refuseChanged(at: string, identity: FileIdentity, since: 'moved' | 'copied' | 'made' | 'renamed'): Promise<void> {
  if (isSameFileIdentity(await identityOf(at), identity)) return
  throw new UndoRefusedError(`“${path.basename(at)}” has been moved or replaced since it was ${since}.`, 'for good')
}

/** Refuses for good if there is no folder to go back to, so that earlier actions can still be undone. */
export async function refuseIfFolderGone(from: string, then = ''): Promise<void> {
  // The trailing `.` tells a folder from a file that has its name now.
  if (await identityOf(`${path.dirname(from)}${path.sep}.`)) return
  throw new UndoRefusedError(`The folder “${path.basename(from)}” was in is gone.${then && ` ${then}`}`, 'for good')
}

export async function refuseTaken(at: string, identity: FileIdentity, then = ''): Promise<void> {
  if (await isFreeFor(at, identity)) return
  throw new UndoRefusedError(`Something named “${path.basename(at)}” is already there.${then && ` ${then}`}`, 'for now')
}
