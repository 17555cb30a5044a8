import { putOff } from '../../lib/put-off.ts'
import type { DraftContent } from './draft-content.ts'

/** Words are written to the draft's file once a person pauses for as long, */
const KEEP_AFTER_MS = 300
/** and so often while they do not pause. */
const KEEP_EVERY_MS = 2000
/** When to write what has not been written since a moment. */
const keepAfter = (unsavedSince: number, now: number): number => Math.max(0, Math.min(KEEP_AFTER_MS, unsavedSince + KEEP_EVERY_MS - now))

/** What a box holds and its draft does not yet. `write` is called when it is time to take it and write it. */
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
    /** Puts newer content in its place; nothing when the draft has what the box holds. */
    hold(content: DraftContent | undefined): void {
      const { since = now() } = held ?? {}
      take()
      if (!content) return
      const { items, prompt } = content
      held = { content: { items, prompt }, since, callOff: putOff(write, keepAfter(since, now())) }
    },
  }
}
