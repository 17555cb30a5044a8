import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { Undone } from './undo-setup-changes.ts'

/** The part of a reply that draws the card. */
export type CardAddress = { chatId: ChatId; sessionId: SessionId; messageId: MessageId; partId: PartId }

/** Writes onto a card that the person took its changes back. Every computer then draws it so, and the agent hears of it. */
export async function markCardUndone(
  card: CardAddress,
  { skipped, undone }: Undone,
  { cardOf = 'project' }: { cardOf?: 'project' | 'memory' } = {},
): Promise<void> {
  // A card of which nothing went back goes on offering it.
  if (!undone) return
  const mark = { at: new Date().toISOString(), skipped }
  const { chatId, messageId, partId, sessionId } = card
  const written = await ChatWrites.updatePart({ chatId, messageId, partId, sessionId }, (part) => {
    if (part.type === 'data-chatChanges') return { ...part, data: { ...part.data, undone: part.data.undone ?? mark } }
    if (part.type !== 'data-setupChanges') return part
    const field = cardOf === 'memory' ? 'memoryUndone' : 'undone'
    return { ...part, data: { ...part.data, [field]: part.data[field] ?? mark } }
  })
  unwrap(written)
}
