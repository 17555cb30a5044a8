import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { Change } from '../../shell/changes/journal.ts'
import { isAsLeft, type State } from '../noted-versions.ts'

/** What others had written there before isn't known. */
export const BY_OTHERS: State = { id: '', size: -1, written: 0 }

/** A change, with what only the ones before it tell. */
export type Told = {
  change: Change
  /** Others had written in the file that this change has found. The turn had left it like this. */
  left?: State
  /** Brings what the turn has made to its place. */
  isFirstMove?: boolean
}

/** A file that the turn has touched. */
type KnownFile = {
  id: string
  /** How the turn has left it, unless it may still be writing there. */
  left?: State
  /** The turn has made it, and not in the place of one that it had removed. */
  isMade?: boolean
  /** Its last original. */
  copy?: string
  /** Most programs of others, and the app, save by putting a new file in the place of the old one. `foundBy` has found the new one there. */
  old?: KnownFile
  new?: { file: KnownFile; foundBy: Told }
}

type KnownPlace = {
  file?: KnownFile
  /** The turn has just made something there, or has removed a file, which a new one may take the place of. */
  is?: 'made' | 'free'
  /** Others have saved there since the turn last found something there, at `foundAt`. */
  isOthers?: boolean
  foundAt?: number
}

/** Goes through a turn's changes from the first to the last, and finds out where others have saved in between: a file isn't as the turn has left it. */
export function savesOfOthers(changes: readonly Change[]) {
  const files = new Map<string, KnownFile>()
  const places = new Map<string, KnownPlace>()
  const at = (place: string) => places.getOrInsertComputed(place, () => ({}))
  /** The turn has found the file with this number at a place, or has left it there. */
  const fileAt = (there: KnownPlace, id: string, foundBy?: Told): KnownFile => {
    const old = files.has(id) || !foundBy ? undefined : there.file
    const file = files.getOrInsertComputed(id, () => ({ id, ...(old && { old, left: old.left ?? BY_OTHERS }) }))
    if (old && foundBy) old.new = { file, foundBy }
    if (there.is === 'made') [there.is, file.isMade] = [undefined, true]
    return file
  }
  const carry = (from: string, to: string) => {
    for (const [place, there] of Array.from(places)) {
      if (!there.file || !isAtOrIn(from, place)) continue
      at(to + place.slice(from.length)).file = there.file
      there.file = undefined
    }
  }

  const all = changes.map((change): Told => {
    const told: Told = { change }
    if ('made' in change) {
      const there = at(change.made)
      there.file = undefined
      there.is = there.is === 'free' ? undefined : 'made'
    } else if ('others' in change) {
      const there = at(change.others)
      // The turn may have found by then what they had written.
      if ((there.foundAt ?? 0) < (change.since ?? change.time)) there.isOthers = true
    } else if ('kept' in change) fileAt({}, change.id)
    else if ('renamed' in change) carry(change.renamed, change.to)
    else if ('moved' in change) {
      const [from, to] = [at(change.moved), at(change.to)]
      const file = fileAt(from, change.id, told)
      if (change.isFolder) carry(change.moved, change.to)
      from.file = undefined
      to.file = file
      told.isFirstMove = file.isMade
      if (file.isMade && to.is === 'free') [to.is, file.isMade] = [undefined, false]
      if (from.isOthers) [from.isOthers, to.isOthers] = [false, true]
    } else if ('left' in change) {
      const { id, left, size, written } = change
      const there = at(left)
      const file = fileAt(there, id)
      file.left = there.isOthers ? BY_OTHERS : { id, size, written }
      // This can be noted after others have replaced the file, and the turn has found that.
      const next = file.new
      if (!next) there.file = file
      else if (next.foundBy.left === BY_OTHERS) next.foundBy.left = file.left
      else if (next.file.left === BY_OTHERS) next.file.left = file.left
    } else if ('original' in change) {
      const { original, time } = change
      const there = at('changed' in change ? change.changed : change.removed)
      const file = fileAt(there, original.id, told)
      const left = there.isOthers && (!file.left || isAsLeft(file.left, original)) ? BY_OTHERS : file.left
      // What the turn itself has written is removed with the original of before that.
      const isKnown = original.copy !== undefined && original.copy === file.copy
      if (left && !isKnown && !isAsLeft(left, original)) told.left = left
      file.copy = original.copy
      Object.assign(there, { foundAt: time, isOthers: false })
      if ('removed' in change) {
        there.file = undefined
        if (!file.isMade) there.is = 'free'
      } else {
        there.file = file
        file.left = undefined
      }
    }
    return told
  })
  return { all, files, places }
}
