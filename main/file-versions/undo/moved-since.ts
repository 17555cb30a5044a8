import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { placesAfter } from '../../base/files/moves.ts'
import type { Moved, Noted } from '../noted-versions.ts'
import { idOf } from '../places/turn-places.ts'
import type { changesIn } from './reply-changes.ts'

/**
 * Where the person has taken what the chat's turns left. Undo goes over this like over a last turn's moves, so that everything is found at
 * its new place. `isThere` tells whether something is still where the turns left it.
 */
export async function movedSince(
  notes: readonly Noted[],
  { contents, gone, lastAt }: Pick<ReturnType<typeof changesIn>, 'contents' | 'gone' | 'lastAt'>,
  isThere: (place: string) => boolean,
): Promise<Moved[]> {
  /** The last note that says something of each place. Undefined if a turn removed what was there. */
  const lastOf = new Map<string, number | undefined>()
  for (const { isFolder, left, note, place } of contents) lastOf.set(place, left === null && !isFolder ? undefined : note)
  // Undo itself also moves things, and notes that.
  for (const [note, { moved = [] }] of notes.entries())
    for (const { id } of moved) {
      const place = lastAt.get(id)?.place
      if (place !== undefined && !gone.has(id) && (lastOf.get(place) ?? -1) < note) lastOf.set(place, note)
    }
  const missing = Array.from(lastOf).filter(([place, note]) => note !== undefined && !isThere(place))
  const found = await fewAtOnce(missing, 8, async ([from, note]) => {
    for (const to of placesAfter(from, notes[note!].at)) {
      if ((await idOf(to)) === undefined) continue
      const moved = await wholeMove(from, to)
      const id = await idOf(moved.to)
      if (id !== undefined) return [{ ...moved, id }]
    }
    return []
  })
  return Array.from(new Map(found.flat().map((move) => [move.from, move])).values())
}

/** If a thing went along with the folder around it, that is what moved. What comes back into the folder then finds it too. */
async function wholeMove(from: string, to: string): Promise<{ from: string; to: string }> {
  const [around, aroundNow] = [path.dirname(from), path.dirname(to)]
  const isAlong = path.basename(from) === path.basename(to) && around !== aroundNow && (await idOf(around)) === undefined
  return isAlong ? wholeMove(around, aroundNow) : { from, to }
}
