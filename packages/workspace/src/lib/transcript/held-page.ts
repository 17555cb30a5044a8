import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { placeOfId } from '../ids/id-order.ts'
import type { MessageId } from '../ids/store-id.ts'
import type { TranscriptChange, TranscriptFeedEvent, TranscriptPage, TranscriptPatch, TranscriptReset } from './feed.ts'
import type { TranscriptMessage } from './transcript-message.ts'

// Merges the feed's events in a window. Separate from the main process's side, so that windows needn't load the code that reads stored
// messages.

/** What a window has after an event. Unchanged messages stay the same objects. */
export function applyFeedEvent(held: TranscriptPage | undefined, event: TranscriptFeedEvent): TranscriptPage {
  return event.kind === 'reset' ? applyReset(held, event) : applyChange(held ?? { hasOlder: false, messages: [] }, event)
}

function applyReset(held: TranscriptPage | undefined, { hasOlder, messages }: TranscriptReset): TranscriptPage {
  const known = new Map(held?.messages.map((message) => [message.id, message]))
  return {
    hasOlder,
    messages: messages.map((message) => {
      const before = known.get(message.id)
      return before && deepEqual(before, message) ? before : message
    }),
  }
}

function applyChange(held: TranscriptPage, { patches, removed, upserted }: TranscriptChange): TranscriptPage {
  const messages = held.messages.slice()
  const gone = new Set<string>(removed.filter((id) => indexOf(held.messages, id) >= 0))
  const whole = new Map(upserted.map((message) => [message.id, message]))

  for (const [id, own] of Map.groupBy(patches, ({ messageId }) => messageId)) {
    const at = indexOf(messages, id)
    if (at >= 0 && !whole.has(id)) messages[at] = patched(messages[at], own)
  }
  const added: TranscriptMessage[] = []
  for (const message of whole.values()) {
    const at = gone.has(message.id) ? -1 : indexOf(messages, message.id)
    if (at >= 0) messages[at] = message
    // If there are older turns to load, an earlier message will come with their page. Otherwise add it now, because it won't be sent again.
    else if (!held.hasOlder || !held.messages.length || message.id > held.messages[0].id) added.push(message)
  }
  const kept = gone.size ? messages.filter(({ id }) => !gone.has(id)) : messages
  return { hasOlder: held.hasOlder, messages: added.length ? merged(kept, added) : kept }
}

function merged(messages: TranscriptMessage[], added: TranscriptMessage[]): TranscriptMessage[] {
  const isInOrder = added.every(({ id }, at) => id > (added[at - 1] ?? messages.at(-1) ?? { id: '' }).id)
  const all = [...messages, ...added]
  return isInOrder ? all : all.toSorted((a, b) => (a.id < b.id ? -1 : 1))
}

function indexOf(messages: readonly TranscriptMessage[], id: string): number {
  const place = placeOfId(messages, id)
  return messages[place]?.id === id ? place : -1
}

function patched(message: TranscriptMessage, patches: readonly TranscriptPatch[]): TranscriptMessage {
  const parts = message.parts.slice()
  for (const patch of patches) {
    const wanted = patch.kind === 'part' ? patch.part.metadata.id : patch.partId
    const type = patch.kind === 'part' ? patch.part.type : 'text'
    const at = parts.findLastIndex((part) => part.metadata.id === wanted && part.type === type)
    if (patch.kind === 'part') parts[at < 0 ? parts.length : at] = patch.part
    else {
      const part = parts[at]
      if (part?.type === 'text') parts[at] = { ...part, text: part.text + patch.text }
    }
  }
  return { ...message, parts }
}

/**
 * Whether a page of older turns may be outdated because this event arrived while the page was being loaded. The window then discards the
 * page and requests it again. It couldn't apply the event, because it didn't have those turns yet.
 */
export function missesEvent(before: MessageId, event: TranscriptFeedEvent): boolean {
  if (event.kind === 'reset') return true
  const ids = [...event.removed, ...event.upserted.map(({ id }) => id), ...event.patches.map(({ messageId }) => messageId)]
  return ids.some((id) => id < before)
}

/**
 * Adds a page of older turns at the top. Returns the held page unchanged if it no longer begins with the message before which they were
 * requested.
 */
export function applyOlder(held: TranscriptPage | undefined, older: TranscriptPage, before: MessageId): TranscriptPage | undefined {
  if (!held || held.messages[0]?.id !== before) return held
  const above = older.messages.filter(({ id }) => id < before)
  // The message has been deleted, so these are the session's last turns instead. The event for that will follow.
  if (!above.length && older.messages.length) return held
  return { hasOlder: older.hasOlder, messages: [...above, ...held.messages] }
}
