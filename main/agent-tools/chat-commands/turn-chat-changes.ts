import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ChatChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { TurnHook } from '../../base/turns/turn-hook.ts'
import { getTurnContext, turnKey } from '../../base/turns/call-context.ts'

/** What running turns changed on chats, by session, then by chat and field. */
const changes = new Map<string, Map<string, ChatChange>>()

/** Notes a change with the turn that made it. Changes of one field are one, from before the first to after the last. */
export function recordChatChange(change: ChatChange): void {
  const turn = getTurnContext()
  if (!turn) return
  const ofTurn = changes.get(turnKey(turn)) ?? new Map<string, ChatChange>()
  changes.set(turnKey(turn), ofTurn)
  const field = `${change.chat}:${change.field}`
  const first = ofTurn.get(field)
  ofTurn.set(field, first ? ({ ...first, after: change.after } as ChatChange) : change)
}

/** Writes what a turn changed onto its last reply, where the person is told of it. */
export const chatChangesOfTurns: TurnHook = {
  async ends({ chatId, lastStep, sessionId }) {
    const key = turnKey({ chatId, sessionId })
    const left = Array.from(changes.get(key)?.values() ?? []).filter(({ after, before }) => after !== before)
    changes.delete(key)
    if (!left.length || !lastStep) return
    const metadata = { createdAt: new Date(), id: StoreId.newPartId(), messageId: lastStep, sessionId }
    const saved = await ChatWrites.savePart({ type: 'data-chatChanges', data: { changes: left }, metadata }, chatId)
    if (!saved.ok) throw saved.error
  },
}
