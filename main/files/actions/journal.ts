import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { Mount } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { diskOf } from '../../base/disks/mounts.ts'
import { followPlaces } from '../../base/files/moves.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import type { Measure } from '../finder-placing/trees.ts'
import type { Trashed } from './trash/trashed.ts'
import { followReplaced, isSameFileIdentity, type FileIdentity } from '../../base/files/identity.ts'

/**
 * A thing that an action made, with what an undo needs to find it again. `holds` tells whether somebody has worked on it since, and
 * `replaced` is what made room for it.
 */
export type MadeThing = { path: string; identity: FileIdentity; holds: Measure; replaced?: Trashed }
/** A thing that an action moved; `name` is the one that it got. */
export type MovedThing = { from: string; to: string; identity: FileIdentity; name: string; replaced?: Trashed }

/** What an action did to the person's files. */
export type FileAction =
  | { kind: 'rename'; from: string; to: string; identity: FileIdentity }
  | { kind: 'new-folder'; made: string; identity: FileIdentity }
  | ({ kind: 'trash' } & Trashed)
  | { kind: 'duplicate' | 'copy'; made: MadeThing[] }
  /** `made` holds the things that were copied, because they came from another disk. */
  | { kind: 'move'; moved: MovedThing[]; made: MadeThing[] }

/** `at` is when it was recorded, in milliseconds. Things changed by one press share an `act`. */
export type JournalEntry = FileAction & {
  id: string
  at: number
  act?: string | undefined
  /** Where it was done. A disk is known by where it is mounted, since its number changes when it is unplugged. */
  disk?: Pick<Mount, 'at' | 'type'> | undefined
  /** Its disk refused to undo it, so older actions come first. */
  isPassedOver?: boolean
}
export type TrashEntry = Extract<JournalEntry, { kind: 'trash' }>

export type FileJournal = {
  record(action: FileAction, act?: string): JournalEntry
  /** The next one to undo. */
  latest(): JournalEntry | null
  byId(id: string): JournalEntry | null
  /** Oldest first. */
  entries(): readonly JournalEntry[]
  passOver(id: string): void
  remove(id: string): void
}

const MOST_ACTS = 100

const actOf = ({ act, id }: JournalEntry) => act ?? id

/**
 * The actions that can be undone. Kept for as long as the app runs. Follows the things that it names when the app moves them or saves them
 * anew.
 */
export function createFileJournal({ now = Date.now, makeId = randomUUID as () => string } = {}): FileJournal {
  let kept: readonly JournalEntry[] = []
  followReplaced(({ is, was }) => {
    kept = kept.map((entry) => withIdentities(entry, (identity) => (isSameFileIdentity(identity, was) ? is : identity)))
  })
  followPlaces((from, to) => {
    kept = kept.map((entry) => withPlaces(entry, (at) => movedPath(at, { from, to })))
  })
  return {
    record(action, act) {
      const place = placeOf(action)
      const entry = { ...action, id: makeId(), at: now(), act, disk: diskOf(canonicalizeThroughMissing(place) ?? place) }
      kept = [...kept, entry]
      const acts = new Set(kept.map(actOf))
      // The oldest one goes whole: half of it would not be taken back.
      if (acts.size > MOST_ACTS) kept = kept.filter((one) => actOf(one) !== actOf(kept[0]))
      return entry
    },
    latest: () => kept.findLast(({ isPassedOver }) => !isPassedOver) ?? kept.at(-1) ?? null,
    byId: (id) => kept.find((entry) => entry.id === id) ?? null,
    entries: () => kept,
    passOver: (id) => void (kept = kept.map((entry) => (entry.id === id ? { ...entry, isPassedOver: true } : entry))),
    remove: (id) => void (kept = kept.filter((entry) => entry.id !== id)),
  }
}

/** A place on the disk where an action was done. That disk has just answered. */
function placeOf(action: FileAction): string {
  switch (action.kind) {
    case 'rename':
      return action.to
    case 'new-folder':
      return action.made
    case 'trash':
      return action.from
    case 'duplicate':
    case 'copy':
      return action.made[0].path
    case 'move':
      return action.moved[0]?.to ?? action.made[0].path
  }
}

export function withIdentities(entry: JournalEntry, now: (identity: FileIdentity) => FileIdentity): JournalEntry {
  const ofThing = <Thing extends { identity: FileIdentity; replaced?: Trashed }>(thing: Thing): Thing => ({
    ...thing,
    identity: now(thing.identity),
    ...(thing.replaced && { replaced: ofThing(thing.replaced) }),
  })
  switch (entry.kind) {
    case 'rename':
    case 'new-folder':
    case 'trash':
      return ofThing(entry)
    case 'duplicate':
    case 'copy':
      return { ...entry, made: entry.made.map(ofThing) }
    case 'move':
      return { ...entry, moved: entry.moved.map(ofThing), made: entry.made.map(ofThing) }
  }
}

/** `now` tells where something at a path is after a move. Where a thing comes back to changes only with its folder. */
function withPlaces(entry: JournalEntry, now: (at: string) => string): JournalEntry {
  const inFolder = (at: string) => path.join(now(path.dirname(at)), path.basename(at))
  const trashed = <Thing extends Trashed>(thing: Thing): Thing => ({ ...thing, back: inFolder(thing.back ?? thing.from) })
  const placed = <Thing extends MadeThing | MovedThing>(thing: Thing): Thing =>
    thing.replaced ? { ...thing, replaced: trashed(thing.replaced) } : thing
  const made = (thing: MadeThing) => ({ ...placed(thing), path: now(thing.path) })
  switch (entry.kind) {
    case 'rename': {
      const to = now(entry.to)
      // Undoing it changes only the name, wherever the thing is by then.
      return { ...entry, to, from: path.join(path.dirname(to), path.basename(entry.from)) }
    }
    case 'new-folder':
      return { ...entry, made: now(entry.made) }
    case 'trash':
      return trashed(entry)
    case 'duplicate':
    case 'copy':
      return { ...entry, made: entry.made.map(made) }
    case 'move':
      return {
        ...entry,
        moved: entry.moved.map((thing) => ({ ...placed(thing), from: inFolder(thing.from), to: now(thing.to) })),
        made: entry.made.map(made),
      }
  }
}

/** Shared by all windows. */
export const fileJournal = createFileJournal()
