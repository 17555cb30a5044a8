import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { ChatChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { TurnHook } from '../../base/turns/turn-hook.ts'
import { getTurnContext, turnKey, withTurnContext } from '../../base/turns/call-context.ts'

/** What running turns have changed on chats, by session, and within it by chat and field. */
const changes = new Map<string, Map<string, ChatChange>>()

/** Records a change for the turn that made it. Several changes to one field are merged into one. */
export function recordChatChange(change: ChatChange): void {
  const turn = getTurnContext()
  if (!turn) return
  const ofTurn = changes.get(turnKey(turn)) ?? new Map<string, ChatChange>()
  changes.set(turnKey(turn), ofTurn)
  const field = `${change.chat}:${change.field}`
  const first = ofTurn.get(field)
  ofTurn.set(field, first ? ({ ...first, after: change.after } as ChatChange) : change)
}

/** What running turns do with their own chat when they end, by session. */
const lastThings = new Map<string, () => Promise<void>>()

/** Keeps something for the end of the running turn, in place of what was kept before. */
export function atEndOfTurn(work: (() => Promise<void>) | undefined): void {
  const turn = getTurnContext()
  if (turn && work) lastThings.set(turnKey(turn), work)
  else if (turn) lastThings.delete(turnKey(turn))
}

/** Writes a turn's changes to chats onto its last reply, where the person sees them. */
export const chatChangesOfTurns: TurnHook = {
  async ends({ chatId, lastStep, sessionId }) {
    const key = turnKey({ chatId, sessionId })
    const last = lastThings.get(key)
    lastThings.delete(key)
    if (last) await withTurnContext({ chatId, sessionId }, last)
    const left = Array.from(changes.get(key)?.values() ?? []).filter(({ after, before }) => after !== before)
    changes.delete(key)
    if (!left.length || !lastStep) return
    const metadata = { createdAt: new Date(), id: newPartIn(chatId), messageId: lastStep, sessionId }
    const saved = await ChatWrites.savePart({ type: 'data-chatChanges', data: { changes: left }, metadata }, chatId)
    if (!saved.ok) throw saved.error
  },
}
