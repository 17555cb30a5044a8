import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Draft, DraftOp, DraftsSnapshot } from '../../../src/shared/drafts.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { isSentAs, sentWordsOf } from '../../draft-files/sent-words.ts'

type InterruptedSends = {
  apply: (ops: DraftOp[]) => void | Promise<void>
  /** Whether the chat contains the message that was made from this version of a draft. */
  isSent?: (chatId: ChatId, draft: Draft) => Promise<boolean>
  /** Later claims belong to this run. */
  startedAt?: number
  watch: (onSnapshot: (snapshot: Pick<DraftsSnapshot, 'areAllHere' | 'drafts'>) => void) => () => void
}

const capture = captureFor('drafts')
/** When this run loaded the app. Windows can claim drafts before anybody watches them. */
const BEGAN_AT = Date.now()

/**
 * Finishes sends that were interrupted when the app last ended, once the drafts have been read. If the message reached its chat, the draft
 * is done. Otherwise it becomes an ordinary draft again. Also ends those that another computer has sent while their disk was away.
 */
export function settleInterruptedSends({ apply, isSent = hasMessageFrom, startedAt = BEGAN_AT, watch }: InterruptedSends): () => void {
  const asked = new Set<string>()
  async function settle(draft: Draft, chatId: ChatId) {
    const { id, words } = draft
    if (asked.has(id)) return
    asked.add(id)
    try {
      await apply([(await isSent(chatId, draft)) ? { type: 'sent', id, words } : { type: 'release', id }])
      asked.delete(id)
    } catch (error) {
      // The draft stays claimed and the next start checks again, because it must not be sent twice.
      capture(error, { chatId })
    }
  }
  let isRead = false
  return watch(({ areAllHere, drafts }) => {
    for (const draft of areAllHere ? drafts : []) if (draft.mayBeSent && draft.chatId) void settle(draft, draft.chatId)
    if (!areAllHere || isRead) return
    isRead = true
    // A time in the future means that the clock was set back since the claim.
    const isOfThisRun = ({ updatedAt }: Draft) => updatedAt >= startedAt && updatedAt <= Date.now()
    for (const draft of drafts) if (draft.sendingTo && !isOfThisRun(draft)) void settle(draft, draft.sendingTo)
  })
}

async function hasMessageFrom(chatId: ChatId, { id, updatedAt, words }: Draft): Promise<boolean> {
  const version = { updated: new Date(updatedAt), words }
  const sessions = await ChatReads.sessions({ chatId, includeChildSessions: true })
  if (!sessions.ok && sessions.error.type === 'workspace-not-found-error') return false
  for (const { id: sessionId } of unwrap(sessions)) {
    const messages = unwrap(await ChatReads.history({ chatId, sessionId }))
    if (messages.some((message) => message.metadata.fromDraft === id && isSentAs(version, sentWordsOf(message)))) return true
  }
  return false
}
