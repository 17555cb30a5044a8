import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import type { MessageId, PartId } from '../ids/store-id.ts'
import type { SessionMessage } from '../session-message/message.ts'
import type { TextPart } from '../session-message/part.ts'
import { transcriptMessage, type TranscriptMessage, type TranscriptPart, type WrittenOn } from './transcript-message.ts'
import { opensTurn } from './turns/opener.ts'

// How a session's transcript stays current in every window that shows it. The main process keeps, for
// each reader, what it sent, and sends only what differs; the window merges that into what it holds.

/** How many turns a reader gets at first, and with every page of older ones. */
export const TURNS_PER_PAGE = 12
/** The most turns of a page that is asked for on the way to a far one. */
const TURNS_PER_LONG_PAGE = 20 * TURNS_PER_PAGE

/** The messages that a reader holds, in the order of their ids. */
export type TranscriptPage = { hasOlder: boolean; messages: TranscriptMessage[] }

export type TranscriptPatch =
  /** Takes the place of the part with the same id and type, or goes to the end. */
  | { kind: 'part'; messageId: MessageId; part: TranscriptPart }
  /** More words of a text part. It has no offset, so it must be applied exactly once. */
  | { kind: 'append'; messageId: MessageId; partId: PartId; text: string }

export type TranscriptReset = TranscriptPage & { kind: 'reset' }
export type TranscriptChange = { kind: 'change'; patches: TranscriptPatch[]; removed: MessageId[]; upserted: TranscriptMessage[] }
export type TranscriptFeedEvent = TranscriptReset | TranscriptChange

export type WrittenOnByMessage = ReadonlyMap<string, WrittenOn>
const NOBODY_KNOWN: WrittenOnByMessage = new Map()

/** The last `turns` of a session, or those before a message; with `through`, more of them on the way to that message. */
export type PageAsked = { before?: MessageId; through?: string; turns?: number }

/** Where a page lies among a session's messages. It walks from the end, so a long session costs nothing more. */
export function placeOfPage(messages: readonly SessionMessage[], { before, through, turns = TURNS_PER_PAGE }: PageAsked = {}) {
  const found = before === undefined ? -1 : messages.findLastIndex(({ id }) => id === before)
  const end = found < 0 ? messages.length : found
  let start = end
  let wanted = turns
  for (let opened = 0; start > 0 && opened < wanted;) {
    const message = messages[--start]
    if (!opensTurn(message)) continue
    opened++
    // The page goes on a little above that message, which can then stand in the middle of a view.
    if (through !== undefined && message.id >= through) wanted = Math.min(opened + turns, TURNS_PER_LONG_PAGE)
  }
  return { start, end }
}

/** A page of a session as its readers get it. */
export function lastTurnsOf(
  messages: readonly SessionMessage[],
  { writtenOn = NOBODY_KNOWN, ...asked }: PageAsked & { writtenOn?: WrittenOnByMessage } = {},
): TranscriptPage {
  const { end, start } = placeOfPage(messages, asked)
  return {
    hasOlder: start > 0,
    messages: messages.slice(start, end).flatMap((message) => transcriptMessage(message, writtenOn.get(message.id)) ?? []),
  }
}

/** One reader's side in the main process: what that reader was sent. */
export class TranscriptProjection {
  readonly #sent = new Map<string, TranscriptMessage>()
  #start = ''
  #hasOlder = false

  reset(messages: readonly SessionMessage[], writtenOn?: WrittenOnByMessage): TranscriptReset {
    const page = lastTurnsOf(messages, { writtenOn })
    this.#sent.clear()
    for (const message of page.messages) this.#sent.set(message.id, message)
    this.#start = page.messages[0]?.id ?? ''
    this.#hasOlder = page.hasOlder
    return { kind: 'reset', ...page }
  }

  /** What moved, given the changed messages as they now are; nothing when no reader would see it. */
  update({
    changed,
    removed,
    writtenOn = NOBODY_KNOWN,
  }: {
    changed: readonly SessionMessage[]
    removed: readonly MessageId[]
    writtenOn?: WrittenOnByMessage
  }): TranscriptChange | undefined {
    const patches: TranscriptPatch[] = []
    const upserted: TranscriptMessage[] = []
    for (const stored of changed) {
      const message = transcriptMessage(stored, writtenOn.get(stored.id))
      if (!message) continue
      const moved = whatMoved(this.#sent.get(message.id), message)
      if (moved === 'whole') upserted.push(message)
      else patches.push(...moved)
      // Above its page the reader may hold another version than the one sent, from a page of older turns.
      // Such messages always go whole.
      if (message.id >= this.#start) this.#sent.set(message.id, message)
    }
    for (const id of removed) this.#sent.delete(id)
    if (removed.some((id) => id === this.#start)) this.#start = earliest(this.#sent.keys())
    return patches.length || removed.length || upserted.length ? { kind: 'change', patches, removed: [...removed], upserted } : undefined
  }

  /** Everything that the reader was given is gone while older turns are left: it needs a `reset`, having nothing to ask from. */
  get isEmptied(): boolean {
    return this.#hasOlder && this.#sent.size === 0
  }
}

function earliest(ids: Iterable<string>): string {
  let first = ''
  for (const id of ids) if (!first || id < first) first = id
  return first
}

/** The patches that make the next version of the previous one, or `whole` when only the message itself does. */
export function whatMoved(previous: TranscriptMessage | undefined, next: TranscriptMessage): TranscriptPatch[] | 'whole' {
  if (!previous || previous.parts.length > next.parts.length) return 'whole'
  if (!deepEqual(previous.metadata, next.metadata) || !deepEqual(previous.writtenOn, next.writtenOn)) return 'whole'
  const patches: TranscriptPatch[] = []
  for (const [at, part] of next.parts.entries()) {
    const before = previous.parts[at]
    if (before === part) continue
    if (before && (before.metadata.id !== part.metadata.id || before.type !== part.type)) return 'whole'
    if (before?.type === 'text' && part.type === 'text' && hasOnlyGrown(before, part)) {
      const text = part.text.slice(before.text.length)
      if (text) patches.push({ kind: 'append', messageId: next.id, partId: part.metadata.id, text })
    } else if (!before || !deepEqual(before, part)) patches.push({ kind: 'part', messageId: next.id, part })
  }
  return patches
}

/** Whether a text differs from what it was by more words at its end, and in nothing else. */
function hasOnlyGrown(before: TextPart, now: TextPart): boolean {
  return now.text.startsWith(before.text) && deepEqual({ ...before, text: '' }, { ...now, text: '' })
}
