import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { rmdir } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { FILLED_BY_PROGRAMS, foldersAround, idOf } from '../places/on-disk.ts'
import { atFile, type OpenChat, RestoreRefusal } from '../restore.ts'
import type { Back } from './what-goes-back.ts'
import { WHY_IT_STAYS } from './stays-words.ts'

type MadeThing = { each: Back; id: string; isFolder: boolean; place: string }

/**
 * Groups things so that a folder with nothing else in it goes to the trash whole, as one thing instead of a thousand. A folder that holds
 * anything else stays.
 */
export async function wholeOnes(made: readonly MadeThing[]): Promise<{ place: string; things: MadeThing[] }[]> {
  const all = new Map(made.map((thing) => [thing.place, thing]))
  const isWhole = async (folder: string): Promise<boolean> => {
    if (FILLED_BY_PROGRAMS.has(path.basename(folder))) return true
    const entries = await readdir(folder).catch(() => undefined)
    for (const entry of entries ?? []) {
      const thing = all.get(path.join(folder, entry))
      if (!thing || (thing.isFolder && !(await isWhole(thing.place)))) return false
    }
    return entries !== undefined
  }
  const groups = new Map<string, MadeThing[]>()
  for (const thing of made.toSorted((one, other) => one.place.length - other.place.length)) {
    const group = foldersAround(thing.place).find((each) => groups.has(each))
    if (group !== undefined) groups.get(group)?.push(thing)
    else if (!thing.isFolder || (await isWhole(thing.place))) groups.set(thing.place, [thing])
  }
  return Array.from(groups, ([place, things]) => ({ place, things }))
}

export async function trashMade(chat: OpenChat, place: string, { id, isFolder }: MadeThing): Promise<void> {
  const { trashItem } = getWorkspaceConfig()
  await atFile(chat, { file: place, real: place }, async (at, thing) => {
    if ((await idOf(at)) !== id) throw new RestoreRefusal(`${WHY_IT_STAYS.changed}.`)
    const isEmpty =
      isFolder &&
      (await rmdir(at).then(
        () => true,
        () => false,
      ))
    if (isEmpty) return
    if (!trashItem) throw new RestoreRefusal('There is no trash on this computer.')
    await trashItem(thing).catch((error: unknown) => {
      throw new RestoreRefusal('It can’t be moved to the trash, so it stays where it is.', { cause: error })
    })
  })
}
