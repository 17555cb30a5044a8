import { putOff } from '../../../common/base/put-off.ts'
import type { DraftContent } from './draft-content.ts'

/** The text is written to the draft's file once the person pauses for this long. */
const KEEP_AFTER_MS = 300
/** The text is written at least this often while the person keeps typing. */
const KEEP_EVERY_MS = 2000
/** How long to wait before writing changes that have been unsaved since a given time. */
const keepAfter = (unsavedSince: number, now: number): number => Math.max(0, Math.min(KEEP_AFTER_MS, unsavedSince + KEEP_EVERY_MS - now))

/** Holds the content that a composer has and its draft doesn't have yet. Calls `write` when it is time to take and store it. */
export function createUnsavedContent(write: () => Promise<void>, now: () => number) {
  let held: { content: DraftContent; since: number; callOff: () => void } | undefined
  const take = (): DraftContent | undefined => {
    const content = held?.content
    held?.callOff()
    held = undefined
    return content
  }
  return {
    isWaiting: () => held !== undefined,
    take,
    /** Replaces the unsaved content. Call it with undefined once the draft has everything. */
    hold(content: DraftContent | undefined): void {
      const { since = now() } = held ?? {}
      take()
      if (!content) return
      const { items, prompt } = content
      held = { content: { items, prompt }, since, callOff: putOff(write, keepAfter(since, now())) }
    },
  }
}
