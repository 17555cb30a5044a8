import { lstatSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { rmdir } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { FILLED_BY_PROGRAMS } from '../../base/files/filled-by-programs.ts'
import { foldersAround } from '../places/on-disk.ts'
import { idIn } from '../../shell/changes/originals.ts'
import { atChanged, type OpenChat, RestoreRefusal } from '../restore.ts'
import type { Back } from './what-goes-back.ts'
import { WHY_IT_STAYS } from './stays-words.ts'

/** `place` is where it is by now. */
type MadeThing = { made: Back; place: string }

/**
 * Groups things so that a folder with nothing else in it goes to the trash whole, as one thing instead of a thousand. A folder that holds
 * anything else stays. The outermost thing of each group comes first.
 */
export async function wholeOnes(things: readonly MadeThing[]): Promise<MadeThing[][]> {
  const all = new Map(things.map((thing) => [thing.place, thing]))
  const isWhole = async (folder: string): Promise<boolean> => {
    if (FILLED_BY_PROGRAMS.has(path.basename(folder))) return true
    const entries = await readdir(folder).catch(() => undefined)
    for (const entry of entries ?? []) {
      const thing = all.get(path.join(folder, entry))
      if (!thing || (thing.made.isFolder && !(await isWhole(thing.place)))) return false
    }
    return entries !== undefined
  }
  const groups = new Map<string, MadeThing[]>()
  for (const thing of things.toSorted((one, other) => one.place.length - other.place.length)) {
    const group = foldersAround(thing.place).find((each) => groups.has(each))
    if (group !== undefined) groups.get(group)?.push(thing)
    else if (!thing.made.isFolder || (await isWhole(thing.place))) groups.set(thing.place, [thing])
  }
  return Array.from(groups.values())
}

/** Takes a whole group away. Returns whether there was anything to keep in the trash: empty folders are only removed. */
export async function trashMade(chat: OpenChat, [outermost, ...inner]: readonly MadeThing[]): Promise<boolean> {
  const { trashItem } = getWorkspaceConfig()
  const { made, place } = outermost
  // Folders in an empty folder may be all that is in it.
  if (inner.every((thing) => thing.made.isFolder))
    for (const thing of inner.toReversed())
      await atChanged(chat, thing.place, async ({ at }) => idIn(lstatSync(at, { bigint: true })) === thing.made.id && isRemoved(at)).catch(
        () => false, // What can't be removed by itself goes to the trash with the folder around it.
      )
  return atChanged(chat, place, async (held) => {
    const { at } = held
    const now = lstatSync(at, { bigint: true })
    // Somebody may have saved it at this moment. A further name of a file changes with that.
    const isSaved = !made.isFolder && now.nlink === 1n && now.mtimeNs !== made.thing?.stats?.mtimeNs
    if (idIn(now) !== made.id || isSaved) throw new RestoreRefusal(`${WHY_IT_STAYS.changed}.`)
    if (made.isFolder && (await isRemoved(at))) return false
    if (!trashItem) throw new RestoreRefusal('There is no trash on this computer.')
    await trashItem(held).catch((error: unknown) => {
      throw new RestoreRefusal('It can’t be moved to the Trash, so it stays where it is.', { cause: error })
    })
    return true
  })
}

const isRemoved = (folder: Parameters<typeof rmdir>[0]) =>
  rmdir(folder).then(
    () => true,
    () => false, // Something is in it.
  )
