import { lstatSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { rmdir } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { type Place, removeHeld } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { moving } from '../../base/files/moves.ts'
import { renameHeld } from '../../files/actions/exclusive-rename/exclusive-rename.ts'
import { recordOf, trashRecordOf } from '../../files/actions/trash/trash-records.ts'
import { workOnTree } from '../../files/finder-placing/tree-work.ts'
import { carried, type Moves } from '../places/carried.ts'
import { idOf, namesIn } from '../places/on-disk.ts'
import { atChanged, makeFolder, type OpenChat, refusalFor, RestoreRefusal } from '../restore.ts'
import type { Back } from './what-goes-back.ts'
import { WHY_IT_STAYS } from './stays-words.ts'

/** `id` identifies the thing (`idOf`). */
type Moved = { from: string; to: string; id: string }

type MovingBack = {
  /** Clears away what the turn put in the place of something that has to come back, as far as nothing else is in it. */
  clear: (after: Moves) => Promise<void>
  refuse: (all: Back[], error: unknown) => void
  /** Called for each that is back in its place. */
  settle: (each: Back) => void
}

/** Moves things back to where the turn found them. A thing may have to wait until another has left its place. */
export async function moveBack(chat: OpenChat, moves: readonly Back[], { clear, refuse, settle }: MovingBack): Promise<Moved[]> {
  const done = new Map<string, Moved>()
  let waiting = outermostFirst(moves)
  for (let isStuck = false; waiting.length;) {
    await clear(done)
    const swapped = isStuck ? waiting.find((each) => isSwapped(each, waiting, done)) : undefined
    if (swapped) {
      const { file, id = '' } = swapped
      const from = carried(file, done)
      const { dir, ext, name } = path.parse(from)
      const to = path.join(dir, `${name} (undoing)${ext}`)
      isStuck = await moveOne(chat, { from, id, to }).then(
        () => !done.set(file, { from: file, id, to }),
        () => true,
      )
    }
    const rest: Back[] = []
    for (const each of waiting) {
      const { file, id = '', to } = each
      if (to === null) continue
      // Otherwise, making the folder again would take the place of the one that is still to come back.
      if (rest.some((outer) => outer.to !== null && isBelow(outer.to, to))) {
        rest.push(each)
        continue
      }
      const now = carried(file, done)
      try {
        if (now !== to) await moveOne(chat, { from: now, id, to }, isStuck)
        done.set(file, { from: file, id, to })
        settle(each)
      } catch (error) {
        if (codeOf(error) === 'EEXIST' && !isStuck) rest.push(each)
        else
          refuse(
            [each],
            codeOf(error) === 'EEXIST' ? new RestoreRefusal(`Something named “${path.basename(to)}” is already there.`) : error,
          )
      }
    }
    isStuck = rest.length === waiting.length
    // Where each waits for the next one, as after renumbering, the last one had to go first.
    waiting = outermostFirst(rest.toReversed())
  }
  return Array.from(done.values())
}

const outermostFirst = (moves: readonly Back[]) => moves.toSorted((one, other) => (one.to ?? '').length - (other.to ?? '').length)

/** Whether a thing waits for others that in turn wait for it, because they swapped names. One of them has to step aside. */
function isSwapped(thing: Back, waiting: readonly Back[], done: Moves): boolean {
  const places = new Map(waiting.map((each) => [carried(each.file, done), each]))
  const seen = new Set<Back>()
  for (let each: Back | undefined = thing; each && !seen.has(each); each = places.get(each.to ?? '')) {
    seen.add(each)
    if (places.get(each.to ?? '') === thing) return true
  }
  return false
}

async function moveHeld(from: Place, to: Place, { isLast, kind }: { isLast: boolean; kind: 'moved' | 'restored' }): Promise<void> {
  try {
    await renameHeld(from, to, kind)
  } catch (error) {
    if (isLast && codeOf(error) === 'EEXIST' && (await isEmptyFolder(from)) && lstatSync(to.at).isDirectory()) return rmdir(from.at)
    if (codeOf(error) !== 'EXDEV') throw error
    // What was removed from another disk has been kept on this one.
    const uncopied = await moving({ from: from.real, to: to.real, kind, by: 'person' }, () =>
      workOnTree('copy', { from: from.at, to: to.at }),
    )
    await workOnTree('flush', { places: [to.at] })
    if (!uncopied.length) removeHeld(from.at)
  }
}

/** An empty folder is back if there is any folder that stays. */
async function isEmptyFolder({ at }: Place): Promise<boolean> {
  return lstatSync(at).isDirectory() && !(await namesIn(at)).length
}

/** `isLast`: nothing else leaves the new place any more. */
async function moveOne(chat: OpenChat, { from, id, to }: Moved, isLast = false): Promise<void> {
  await makeFolder(chat, { file: to, real: to })
  const isTrashed = (await trashRecordOf(from, process.platform)) !== undefined
  await atChanged(chat, from, (held) =>
    atChanged(chat, to, async (wanted) => {
      if ((await idOf(held.at)) !== id) throw new RestoreRefusal(`${WHY_IT_STAYS.moved}.`)
      try {
        await moveHeld(held, wanted, { isLast, kind: isTrashed ? 'restored' : 'moved' })
      } catch (error) {
        throw (await refusalFor(error, held.at)) ?? error
      }
    }),
  )
  const record = isTrashed ? recordOf(from, process.platform) : undefined
  // The thing is back either way, and a trash ignores records of things that it no longer holds.
  if (record !== undefined) await rm(record, { force: true }).catch(() => {})
}
