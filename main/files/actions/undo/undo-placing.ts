import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { fittingName } from '../../finder-placing/names.ts'
import { trashCopy, type Leftovers } from '../../finder-placing/leftovers.ts'
import type { ExclusiveRename } from '../exclusive-rename/exclusive-rename.ts'
import { identityOf, isFreeFor, isSameThing, type FileIdentity } from '../identity.ts'
import type { MadeThing, MovedThing } from '../journal.ts'
import { UNDONE_PREFIX } from '../passing-names.ts'
import { UndoRefusedError } from './undo-refused.ts'

export type UndoServices = {
  leftovers: Leftovers
  rename: ExclusiveRename
  /** The system's own move to its trash. */
  trash: (at: string) => Promise<unknown>
}

/** `already`: somebody had taken it back by hand. `path` is where a thing that came back is now. */
export type Undone = { already: boolean; path: string | null }

/** Takes back all of a copy or a move into a folder, or none of it. */
export async function undoPlacing(
  { made, moved = [] }: { made: readonly MadeThing[]; moved?: readonly MovedThing[] },
  { leftovers, rename, trash }: UndoServices,
): Promise<Undone> {
  for (const { from, identity, to } of moved) {
    await refuseChanged(to, identity, 'moved')
    await refuseTaken(from, identity)
  }
  for (const { identity, path: at } of made) await refuseChanged(at, identity, 'copied')

  const aside = made.map(({ identity, path: at }) => ({ at, identity, to: path.join(path.dirname(at), asideName(path.basename(at))) }))
  leftovers.add(...aside.map(({ identity, to }) => ({ identity, kind: 'undone' as const, path: to })))
  const done: { from: string; to: string }[] = []
  try {
    for (const step of [...aside.map(({ at, to }) => ({ from: at, to })), ...moved.map(({ from, to }) => ({ from: to, to: from }))]) {
      await rename(step.from, step.to)
      done.push(step)
    }
  } catch (error) {
    const stuck: string[] = []
    for (const { from, to } of done.toReversed()) await rename(to, from).catch(() => stuck.push(to))
    leftovers.remove(...aside.map(({ to }) => to).filter((at) => !stuck.includes(at)))
    const why = error instanceof Error ? error.message : String(error)
    if (!stuck.length) throw new UndoRefusedError(`Undo stopped partway, so everything was put back as it was: ${why}`, 'for now')
    const names = stuck.map((at) => `“${path.basename(at)}”`).join(', ')
    throw new UndoRefusedError(`Undo stopped partway, and ${names} couldn’t be put back: ${why}`, 'for now')
  }
  // The one step that can't be taken back, so it comes last. What does not go stays hidden, and the next start sees to it.
  const gone: string[] = []
  for (const { to } of aside)
    await trashCopy(to, trash).then(
      () => gone.push(to),
      () => {},
    )
  leftovers.remove(...gone)
  return { already: false, path: moved[0]?.from ?? null }
}

const asideName = (name: string) => {
  const token = randomUUID().slice(0, 8)
  return fittingName(name, (short) => `${UNDONE_PREFIX}${token}-${short}`)
}

/** Refuses for good what is no longer the thing that the action left. */
export async function refuseChanged(at: string, identity: FileIdentity, since: 'moved' | 'copied' | 'made' | 'renamed'): Promise<void> {
  if (isSameThing(await identityOf(at), identity)) return
  throw new UndoRefusedError(`“${path.basename(at)}” has been moved or replaced since it was ${since}.`, 'for good')
}

export async function refuseTaken(at: string, identity: FileIdentity, then = ''): Promise<void> {
  if (await isFreeFor(at, identity)) return
  throw new UndoRefusedError(`Something named “${path.basename(at)}” is already there.${then && ` ${then}`}`, 'for now')
}
