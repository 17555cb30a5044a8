import path from 'node:path'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { openAsksUntil } from '../../agent-tools/asks/open-asks.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { asksIn } from './titles/title-source.ts'

/** The shortest time between two cards, across all chats. */
const RATING_CARD_GAP_MS = 14 * 24 * 60 * 60 * 1000
/** A chat is asked about only after some back and forth, and if its last answer took some work. */
export const RATING_CARD_MIN_MESSAGES = 3
export const RATING_CARD_MIN_STEPS = 5

const capture = captureFor('rating-card')
const cardsFile = () => path.join(getWorkspaceConfig().workspaceMachineDir, 'rating-cards.json')

/** Asks the person now and then how a chat went. Call the returned function to stop. */
export function startRatingCards(): () => void {
  return publisher.subscribe('chat.settled', ({ by, id: chatId, sessionId }) => {
    if (by || getWorkspaceConfig().mayOfferFeedback?.() === false) return
    // In turn, so that two chats that settle together don't both add a card.
    inTurn('rating cards', () => addCardIfDue({ chatId, sessionId })).then(
      (added) => !added.ok && capture(added.error, { chatId }),
      (error: unknown) => capture(error, { chatId }),
    )
  })
}

async function addCardIfDue({ chatId, sessionId }: OfSession): Promise<Result<void>> {
  const now = new Date()
  if (now.getTime() - (await lastRatingCard()) < RATING_CARD_GAP_MS) return ok()
  if ((await openAsksUntil(chatId)).asks.length) return ok()
  const sessions = await ChatReads.sessions({ chatId, includeChildSessions: true })
  if (!sessions.ok) return sessions
  const all: SessionMessage[][] = []
  let own: SessionMessage[] = []
  for (const { id } of sessions.value) {
    const read = await ChatReads.transcript({ chatId, inherited: false, sessionId: id })
    if (!read.ok) return read
    all.push(read.value)
    if (id === sessionId) own = read.value
  }
  const reply = own.findLast(({ role }) => role === 'assistant')
  if (!reply || reply.metadata.error || !ratingCardDue(own, all)) return ok()
  const metadata = { createdAt: now, id: newPartIn(chatId), messageId: reply.id, sessionId }
  const saved = await ChatWrites.savePart({ type: 'data-ratingCard', data: {}, metadata }, chatId)
  if (!saved.ok) return saved
  await updateJsonRecord(cardsFile(), () => ({ lastShownAt: now.toISOString() }))
  return ok()
}

/** Returns when the last card was shown. If the record can't be read, it can't be written either, so no card is due. */
async function lastRatingCard(): Promise<number> {
  const read = await readJsonRecord(cardsFile())
  if (read.kind === 'unreadable') return Infinity
  return (read.kind === 'read' && Date.parse(String(read.record.lastShownAt))) || 0
}

/** `own` holds the chat's messages, `all` those of each of its sessions, including tasks. */
function ratingCardDue(own: readonly SessionMessage[], all: readonly (readonly SessionMessage[])[]): boolean {
  const typed = asksIn(own)
  const since = typed.at(-1)?.metadata.createdAt
  if (!since || typed.length < RATING_CARD_MIN_MESSAGES) return false
  if (own.some(({ parts }) => parts.some(({ type }) => type === 'data-ratingCard'))) return false
  const calls = all.flatMap((messages) => messages.flatMap(({ parts }) => parts.filter(isToolPart)))
  return calls.filter(({ metadata }) => metadata.createdAt >= since).length >= RATING_CARD_MIN_STEPS
}
