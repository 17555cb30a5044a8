import { randomUUID } from 'node:crypto'
import { realpathSync } from 'node:fs'
import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import { followPlaces } from '../../base/files/moves.ts'
import type { Measure } from '../finder-placing/trees.ts'
import { followReplaced, isSameFileIdentity, type FileIdentity } from './identity.ts'

/** A thing that an action made, with what an undo needs to find it again. `holds` tells whether somebody has worked on it since. */
export type MadeThing = { path: string; identity: FileIdentity; holds: Measure }
/** A thing that an action moved; `name` is the one that it got. */
export type MovedThing = { from: string; to: string; identity: FileIdentity; name: string }

/** What an action did to the person's files. */
export type FileAction =
  | { kind: 'rename'; from: string; to: string; identity: FileIdentity }
  | { kind: 'new-folder'; made: string; identity: FileIdentity }
  /**
   * `trashed` is where it was found in the trash, null if it wasn't. `back` is where it belongs now; absent if its folder is still where it
   * was.
   */
  | { kind: 'trash'; from: string; back?: string; identity: FileIdentity; trashed: string | null }
  | { kind: 'duplicate' | 'copy'; made: MadeThing[] }
  /** `made` holds the things that were copied, because they came from another disk. */
  | { kind: 'move'; moved: MovedThing[]; made: MadeThing[] }

/** `at` is when it was recorded, in milliseconds. Things changed by one press share an `act`. */
export type JournalEntry = FileAction & { id: string; at: number; act?: string | undefined }
export type TrashEntry = Extract<JournalEntry, { kind: 'trash' }>

export type FileJournal = {
  record(action: FileAction, act?: string): JournalEntry
  latest(): JournalEntry | null
  byId(id: string): JournalEntry | null
  /** Oldest first. */
  entries(): readonly JournalEntry[]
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
    const follow = followerOf(from, to)
    kept = kept.map((entry) => withPlaces(entry, follow))
  })
  return {
    record(action, act) {
      const entry = { ...action, id: makeId(), at: now(), act }
      kept = [...kept, entry]
      const acts = new Set(kept.map(actOf))
      // The oldest one goes whole: half of it would not be taken back.
      if (acts.size > MOST_ACTS) kept = kept.filter((one) => actOf(one) !== actOf(kept[0]))
      return entry
    },
    latest: () => kept.at(-1) ?? null,
    byId: (id) => kept.find((entry) => entry.id === id) ?? null,
    entries: () => kept,
    remove: (id) => void (kept = kept.filter((entry) => entry.id !== id)),
  }
}

function withIdentities(entry: JournalEntry, now: (identity: FileIdentity) => FileIdentity): JournalEntry {
  const ofThing = <Thing extends { identity: FileIdentity }>(thing: Thing): Thing => ({ ...thing, identity: now(thing.identity) })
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
  const made = (thing: MadeThing) => ({ ...thing, path: now(thing.path) })
  switch (entry.kind) {
    case 'rename': {
      const to = now(entry.to)
      // Undoing it changes only the name, wherever the thing is by then.
      return { ...entry, to, from: path.join(path.dirname(to), path.basename(entry.from)) }
    }
    case 'new-folder':
      return { ...entry, made: now(entry.made) }
    case 'trash':
      return { ...entry, back: inFolder(entry.back ?? entry.from) }
    case 'duplicate':
    case 'copy':
      return { ...entry, made: entry.made.map(made) }
    case 'move':
      return {
        ...entry,
        moved: entry.moved.map((thing) => ({ ...thing, from: inFolder(thing.from), to: now(thing.to) })),
        made: entry.made.map(made),
      }
  }
}

/**
 * Tells where a move took something. Moves are told with links followed, while the journal has the paths that the person sees, and these
 * keep their links.
 */
function followerOf(from: string, to: string): (at: string) => string {
  const realFolder = onceEach(realOf)
  return (at) => {
    for (const top of upFrom(at)) {
      if (path.basename(top) !== path.basename(from) || realFolder(path.dirname(top)) !== path.dirname(from)) continue
      const shared = upFrom(path.dirname(top)).find((folder) => isBelow(realFolder(folder) ?? '', to))
      const there = shared === undefined ? to : path.join(shared, path.relative(realFolder(shared)!, to))
      return path.join(there, path.relative(top, at))
    }
    return at
  }
}

/** A path, then the folders above it up to the topmost. */
function upFrom(at: string): string[] {
  const above = path.dirname(at)
  return above === at ? [at] : [at, ...upFrom(above)]
}

function realOf(folder: string): string | undefined {
  try {
    return realpathSync.native(folder)
  } catch {
    // It is gone, so nothing was just moved out of it.
    return undefined
  }
}

/** Shared by all windows. */
export const fileJournal = createFileJournal()
