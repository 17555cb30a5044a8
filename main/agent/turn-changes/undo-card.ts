import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { undoInstructions } from './agents-instructions.ts'
import { undoMemoryChanges, type Undone, undoProjectChanges } from './undo-setup-changes.ts'

type CardOf = 'chat' | 'project' | 'memory' | 'instructions'
const NOTHING: Undone = { undone: 0, skipped: 0 }

/** Undoes the changes on a card, except those that somebody has changed since, and marks the card. Pressing twice has no further effect. */
export function undoCard(card: CardAddress, cardOf: CardOf, undoChatChange: (change: ChatChange) => Promise<boolean>): Promise<Undone> {
  return inTurn(`undo ${card.partId}`, async () => {
    const { chatId, messageId, partId, sessionId } = card
    const messages = unwrap(await ChatReads.transcript({ chatId, sessionId }))
    const part = messages.find(({ id }) => id === messageId)?.parts.find(({ metadata }) => metadata.id === partId)
    let done = NOTHING
    if (part?.type === 'data-chatChanges' && cardOf === 'chat' && !part.data.undone) {
      done = await undoChatChanges(part.data.changes, undoChatChange)
    }
    if (part?.type === 'data-setupChanges' && cardOf === 'project' && !part.data.undone) done = await undoProjectChanges(part.data.changes)
    if (part?.type === 'data-setupChanges' && cardOf === 'memory' && !part.data.memoryUndone) {
      done = await undoMemoryChanges(part.data.changes.flatMap(({ memory, name }) => (memory ? [{ ...memory, name }] : [])))
    }
    if (part?.type === 'data-setupChanges' && cardOf === 'instructions' && part.data.instructions && !part.data.instructionsUndone) {
      done = await undoInstructions(part.data.instructions)
    }
    await markCardUndone(card, done, cardOf)
    return done
  })
}

/** An agent can have archived hundreds of chats, and each change mostly waits for the disk. No two are of the same thing. */
const AT_ONCE = 8

async function undoChatChanges(changes: readonly ChatChange[], undo: (change: ChatChange) => Promise<boolean>): Promise<Undone> {
  const outcomes = await fewAtOnce(changes, AT_ONCE, undo)
  const undone = outcomes.filter(Boolean).length
  return { undone, skipped: outcomes.length - undone }
}

/** Identifies the part of a reply that shows the card. */
type CardAddress = { chatId: ChatId; sessionId: SessionId; messageId: MessageId; partId: PartId }

/** Marks a card as undone, so that every computer shows it and the agent is told. */
async function markCardUndone(card: CardAddress, { skipped, undone }: Undone, cardOf: CardOf): Promise<void> {
  // If nothing could be undone, the card keeps its Undo button.
  if (!undone) return
  const mark = { at: new Date().toISOString(), skipped }
  const { chatId, messageId, partId, sessionId } = card
  const written = await ChatWrites.updatePart({ chatId, messageId, partId, sessionId }, (part) => {
    if (part.type === 'data-chatChanges') return { ...part, data: { ...part.data, undone: part.data.undone ?? mark } }
    if (part.type !== 'data-setupChanges') return part
    const field = cardOf === 'memory' ? 'memoryUndone' : cardOf === 'instructions' ? 'instructionsUndone' : 'undone'
    return { ...part, data: { ...part.data, [field]: part.data[field] ?? mark } }
  })
  unwrap(written)
}
