import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { placeOfId } from '../ids/id-order.ts'
import type { MessageId } from '../ids/store-id.ts'
import type { TranscriptChange, TranscriptFeedEvent, TranscriptPage, TranscriptPatch, TranscriptReset } from './feed.ts'
import type { TranscriptMessage } from './transcript-message.ts'

// A window's side of the feed. It stands apart from the main process's, which reads whole messages: no window waits for that.

/** What a window holds after an event. Whatever the event leaves alone stays the same object. */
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
    // With older turns above, an earlier message comes with their page; without any, nothing else would bring it.
    else if (!held.hasOlder || !held.messages.length || message.id > held.messages[0].id) added.push(message)
  }
  const kept = gone.size ? messages.filter(({ id }) => !gone.has(id)) : messages
  return { hasOlder: held.hasOlder, messages: added.length ? merged(kept, added) : kept }
}

/** Both lists in the order of their ids. */
function merged(messages: TranscriptMessage[], added: TranscriptMessage[]): TranscriptMessage[] {
  const isInOrder = added.every(({ id }, at) => id > (added[at - 1] ?? messages.at(-1) ?? { id: '' }).id)
  const all = [...messages, ...added]
  return isInOrder ? all : all.toSorted((a, b) => (a.id < b.id ? -1 : 1))
}

/** Where a message stands, or -1. */
function indexOf(messages: readonly TranscriptMessage[], id: string): number {
  const place = placeOfId(messages, id)
  return messages[place]?.id === id ? place : -1
}

/** A message with patches applied in their order. */
function patched(message: TranscriptMessage, patches: readonly TranscriptPatch[]): TranscriptMessage {
  const parts = message.parts.slice()
  for (const patch of patches) {
    const wanted = patch.kind === 'part' ? patch.part.metadata.id : patch.partId
    const type = patch.kind === 'part' ? patch.part.type : 'text'
    // What moves stands nearly always at the end.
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
 * Whether a page of turns before a message may have been read too early to know of an event that came
 * while it was on its way. The window lets such a page go and asks again: it did not hold those turns, so
 * it could not take the event in.
 */
export function missesEvent(before: MessageId, event: TranscriptFeedEvent): boolean {
  if (event.kind === 'reset') return true
  const ids = [...event.removed, ...event.upserted.map(({ id }) => id), ...event.patches.map(({ messageId }) => messageId)]
  return ids.some((id) => id < before)
}

/** The page with older turns above it, or as it is when it no longer begins with the message that they were asked before. */
export function applyOlder(held: TranscriptPage | undefined, older: TranscriptPage, before: MessageId): TranscriptPage | undefined {
  if (!held || held.messages[0]?.id !== before) return held
  const above = older.messages.filter(({ id }) => id < before)
  // The message is gone from the session, and what came are its last turns. The news of that is on its way.
  if (!above.length && older.messages.length) return held
  return { hasOlder: older.hasOlder, messages: [...above, ...held.messages] }
}
