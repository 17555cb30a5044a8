import type { DraftBatch, DraftsSnapshot } from '../../../src/shared/drafts.ts'
import { acknowledge, type Acks } from '../../../src/shared/op-batches.ts'
import { newRecord, type DraftRecord } from './draft-record.ts'

/** What is known of a workspace's drafts, and what windows are told of it. */
export function createDraftRecords(onChange: (snapshot: DraftsSnapshot) => void) {
  const records = new Map<string, DraftRecord>()
  let acks: Acks = {}
  let areAllHere = false
  /** Whether anything that windows show has changed since they were last told. */
  let hasNews = false

  const all = () => Array.from(records.values())
  const shown = () => all().flatMap((record) => record.shown ?? [])
  const snapshot = (): DraftsSnapshot => ({ acks: { ...acks }, areAllHere, drafts: shown() })
  function tell() {
    hasNews = false
    onChange(snapshot())
  }

  return {
    all,
    shown,
    snapshot,
    tell,
    tellNews: () => {
      if (hasNews) tell()
    },
    recordOf: (id: string) => records.get(id) ?? newRecord(id),
    put: (next: DraftRecord) => {
      const before = records.get(next.id)
      // Drafts are in the order in which they appeared.
      if (!before?.shown) records.delete(next.id)
      records.set(next.id, next)
      hasNews ||= before?.shown !== next.shown
    },
    noteBatch: (batch: DraftBatch) => {
      acks = acknowledge(acks, batch)
    },
    areAllHere: () => areAllHere,
    /** Call this once the whole folder has been read. */
    noteAllHere: () => {
      hasNews ||= !areAllHere
      areAllHere = true
    },
  }
}
