import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import type { MessageId, PartId } from '../ids/store-id.ts'
import type { SessionMessage } from '../session-message/message.ts'
import type { TextPart } from '../session-message/part.ts'
import { transcriptMessage, type TranscriptMessage, type TranscriptPart, type WrittenOn } from './transcript-message.ts'
import { opensTurn } from './turns/opener.ts'

// Keeps a session's transcript up to date in every window that shows it. The main process remembers what it has sent to each reader and
// only sends changes. The window merges these into its own copy.

/** How many turns a reader gets at first, and with every page of older ones. */
export const TURNS_PER_PAGE = 12
/** The most turns on one page when a reader is looking for a message further up. */
const TURNS_PER_LONG_PAGE = 20 * TURNS_PER_PAGE

/** The messages that a reader has, sorted by id. */
export type TranscriptPage = { hasOlder: boolean; messages: TranscriptMessage[] }

export type TranscriptPatch =
  /** Replaces the part with the same id and type, or adds the part at the end. */
  | { kind: 'part'; messageId: MessageId; part: TranscriptPart }
  /** Adds text to the end of a text part. Must be applied exactly once, because it has no offset. */
  | { kind: 'append'; messageId: MessageId; partId: PartId; text: string }

export type TranscriptReset = TranscriptPage & { kind: 'reset' }
export type TranscriptChange = { kind: 'change'; patches: TranscriptPatch[]; removed: MessageId[]; upserted: TranscriptMessage[] }
export type TranscriptFeedEvent = TranscriptReset | TranscriptChange

export type WrittenOnByMessage = ReadonlyMap<string, WrittenOn>
const NOBODY_KNOWN: WrittenOnByMessage = new Map()

/**
 * Requests the last `turns` of a session, or the last ones before a message. With `through`, more turns may be sent in order to reach that
 * message.
 */
export type PageAsked = { before?: MessageId; through?: string; turns?: number }

/** Finds a page among a session's messages. Searches from the end, so that it is fast even in a long session. */
export function placeOfPage(messages: readonly SessionMessage[], { before, through, turns = TURNS_PER_PAGE }: PageAsked = {}) {
  const found = before === undefined ? -1 : messages.findLastIndex(({ id }) => id === before)
  const end = found < 0 ? messages.length : found
  let start = end
  let wanted = turns
  for (let opened = 0; start > 0 && opened < wanted;) {
    const message = messages[--start]
    if (!opensTurn(message)) continue
    opened++
    // Continue a little above that message, so that it can be in the middle of the view.
    if (through !== undefined && message.id >= through) wanted = Math.min(opened + turns, TURNS_PER_LONG_PAGE)
  }
  return { start, end }
}

/** One page of a session in the form that readers get. */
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

/** Remembers in the main process what one reader has been sent. */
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

  /** The changes to send to the reader, given the new versions of changed messages. Undefined if the reader wouldn't see any. */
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
      // Don't remember messages above the first page. The reader may have a different version of them from a page of older turns, so they
      // are always sent whole.
      if (message.id >= this.#start) this.#sent.set(message.id, message)
    }
    for (const id of removed) this.#sent.delete(id)
    if (removed.some((id) => id === this.#start)) this.#start = earliest(this.#sent.keys())
    return patches.length || removed.length || upserted.length ? { kind: 'change', patches, removed: [...removed], upserted } : undefined
  }

  /**
   * Whether all messages that the reader has are gone, although older turns exist. It then needs a `reset`, because it has no message from
   * which to request older ones.
   */
  get isEmptied(): boolean {
    return this.#hasOlder && this.#sent.size === 0
  }
}

function earliest(ids: Iterable<string>): string {
  let first = ''
  for (const id of ids) if (!first || id < first) first = id
  return first
}

/** The patches that turn the previous version of a message into the next. `whole` if the message must be sent completely. */
export function whatMoved(previous: TranscriptMessage | undefined, next: TranscriptMessage): TranscriptPatch[] | 'whole' {
  if (!previous || previous.parts.length > next.parts.length) return 'whole'
  if (!deepEqual(previous.metadata, next.metadata) || !deepEqual(previous.writtenOn, next.writtenOn)) return 'whole'
  if (previous.goesOn !== next.goesOn || previous.corrects !== next.corrects || previous.answersAgain !== next.answersAgain) return 'whole'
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

/** Whether the only difference is additional text at the end. */
function hasOnlyGrown(before: TextPart, now: TextPart): boolean {
  return now.text.startsWith(before.text) && deepEqual({ ...before, text: '' }, { ...now, text: '' })
}
