import { lstatSync } from 'node:fs'
import { link as linkHeld, rename } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { placeBeside } from '@tesselwick/workspace/lib/files/held-folder.ts'
import type { Was } from '../noted-versions.ts'
import { atChanged, type OpenChat } from '../restore.ts'
import { isAsLeft } from './saves-of-others.ts'

/** A file that came back to a place, as it was there. */
type BackAt = { place: string; was: Was }

/** Files that had several names share them again. `others` has the places of those that kept theirs, by their numbers on the disk. */
export async function shareNames(chat: OpenChat, back: readonly BackAt[], others: ReadonlyMap<string, readonly string[]>): Promise<void> {
  for (const [id, own] of Map.groupBy(back, ({ was }) => was.id)) {
    if (id === undefined || !own.some(({ was }) => was.names !== undefined)) continue
    const [{ place: first, was }] = own
    for (const place of new Set([...own.slice(1).map((each) => each.place), ...(others.get(id) ?? [])])) {
      const [one, other] = [first, place].map((each) => lstatSync(each, { throwIfNoEntry: false }))
      if (!one?.isFile() || !other?.isFile() || one.ino === other.ino) continue
      // Others may have written there since.
      const isSame = one.size === other.size && one.mtimeMs === other.mtimeMs
      if (isSame || (was.left && isAsLeft(was.left, { size: other.size, written: other.mtimeMs }))) await link(chat, first, place)
    }
  }
}

const link = (chat: OpenChat, file: string, name: string): Promise<void> =>
  atChanged(chat, file, (from) =>
    atChanged(chat, name, async (to) => {
      const between = placeBeside(to, `.~${process.pid}.undo-tmp`)
      await linkHeld(from.at, between.at)
      await rename(between.at, to.at)
    }),
  )
