import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import type { GuestEntry } from './guest-entry.ts'

/** What is known of a page from its own events, for the rules that judge what it asks. */
export type GuestRecord = {
  readonly contents: Guest
  readonly entry: GuestEntry
  /** It has shown a page: a download that comes before that leaves its tab empty. */
  committed: boolean
  htmlFullScreen: boolean
  /** When the person last gave it input, in milliseconds since 1970. */
  userInputAt?: number
  wasScrolled: boolean
  /** The person's last press, in the page's own pixels. */
  pressedAt?: { at: number; x: number; y: number }
  /** The address of the document that each frame loaded, by frame; a page's scripts can't change these. */
  readonly documents: Map<string, string>
}

const records = new Map<string, GuestRecord>()

/** One record for each living page of the built-in browser, by the DevTools id that its guest has (`Guest.targetId`). */
export const guests = {
  get: (contentsId: string): GuestRecord | undefined => records.get(contentsId),
  records: (): GuestRecord[] => Array.from(records.values()),
  /** What the frame loaded, never an address that a script wrote since; without a frame, what the page loaded. */
  documentOf: (contentsId: string, frameId = contentsId): string | undefined => records.get(contentsId)?.documents.get(frameId),
  contentsOf: (targetId: BrowserTargetId): Guest | undefined =>
    guests.records().find(({ entry }) => entry.targetId === targetId && !entry.closing)?.contents,
  add(record: GuestRecord): () => void {
    const id = record.contents.targetId
    records.set(id, record)
    return () => {
      if (records.get(id) === record) records.delete(id)
    }
  },
}
