import { randomUUID } from 'node:crypto'
import type { FileIdentity } from './identity.ts'

/** A thing that an action made or moved, with what an undo needs to find it again. */
export type MadeThing = { path: string; identity: FileIdentity }
export type MovedThing = { from: string; to: string; identity: FileIdentity }

/** What an action did to the person's files. */
export type FileAction =
  | { kind: 'rename'; from: string; to: string; identity: FileIdentity }
  | { kind: 'duplicate' | 'new-folder'; made: string; identity: FileIdentity }
  /** `trashed` is where it was found in the trash, null if it wasn't. */
  | { kind: 'trash'; from: string; identity: FileIdentity; trashed: string | null }
  | { kind: 'copy'; made: MadeThing[] }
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

/** The actions that can be undone. Kept for as long as the app runs. */
export function createFileJournal({ now = Date.now, makeId = randomUUID as () => string } = {}): FileJournal {
  let kept: readonly JournalEntry[] = []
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

/** Shared by all windows. */
export const fileJournal = createFileJournal()
