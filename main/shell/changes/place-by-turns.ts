import type { FileIdentity } from '../../base/files/identity.ts'
import { placeAfter } from '../../base/files/moves/move-trail.ts'
import { changesIn, runningJournals } from './journal.ts'

/**
 * Where running turns have left a file that they have moved, or its next version if they have written it anew, as `sed -i` does. Undefined if
 * they have done neither. The app is only told of moves once their command has ended.
 */
export async function placeByTurns({ born, dev, ino }: FileIdentity): Promise<string | undefined> {
  const id = born === undefined ? `${dev}:${ino}` : `${ino}@${born}`
  let place: string | undefined
  for (const journal of runningJournals())
    for (const change of (await changesIn(journal)).changes) {
      if ('removed' in change && change.original.id === id) place = change.removed
      if (!('moved' in change)) continue
      if (change.id === id) place = change.to
      else if (place !== undefined) place = placeAfter(place, { from: change.moved, to: change.to }) ?? place
    }
  return place
}
