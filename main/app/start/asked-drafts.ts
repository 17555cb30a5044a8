import { CLOCK_SKEW_MS } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import type { Draft, DraftOp, DraftsSnapshot } from '../../../src/shared/drafts.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { notedHere } from '../../base/noted-here.ts'

/** Older requests are not carried out: the computer was asleep, and the person has probably moved on. */
export const SEND_FRESH_MS = 10 * 60_000

type AskedDrafts = {
  apply: (ops: DraftOp[]) => void | Promise<void>
  deviceId: string
  /** Records a request. Returns whether it is new to this computer. */
  isNew?: (draft: Pick<Draft, 'id' | 'updatedAt'>) => Promise<boolean>
  now?: () => number
  send: (message: { chatId: ChatId; draftId: string; projectId?: string; words: string }) => Promise<unknown>
  startChat: (words: string) => Promise<ChatId>
  watch: (onSnapshot: (snapshot: Pick<DraftsSnapshot, 'drafts'>) => void) => () => void
}

/**
 * Sends drafts that another device asked this computer to send, in the same way as a window would. A phone runs no agent, so its Send
 * button names a computer in the draft. Each request is tried only once, and only while it is recent.
 */
export function startSendingAskedDrafts({
  apply,
  deviceId,
  isNew = isNewHere,
  now = Date.now,
  send,
  startChat,
  watch,
}: AskedDrafts): () => void {
  const inFlight = new Set<string>()
  const withoutAsk = (id: string): DraftOp => ({ type: 'update', id, set: {}, unset: ['sendOn'] })

  async function carryOut(draft: Draft) {
    const { id, projectId, words } = draft
    const age = now() - draft.updatedAt
    // Also reject a time in the future, with which the request would never expire.
    const isFresh = age < SEND_FRESH_MS && age >= -CLOCK_SKEW_MS
    const isEmpty = !words.trim() && !draft.inFolder?.length
    // A sync service may bring back a draft that was already sent.
    if (!isFresh || isEmpty || !(await isNew(draft))) return apply([withoutAsk(id)])

    let chatId = draft.chatId
    if (!chatId) {
      try {
        chatId = await startChat(words)
      } catch (error) {
        logger.warn(`Could not start the chat ${id} asked for`, error)
        return apply([withoutAsk(id)])
      }
    }
    await apply([{ type: 'claim', at: now(), chatId, id, words }])
    try {
      await send({ chatId, draftId: id, words, ...(!draft.chatId && projectId !== undefined && { projectId }) })
    } catch (error) {
      logger.warn(`Could not send the reply ${id} asked of this computer`, error)
      return apply([{ type: 'release', id }, withoutAsk(id)])
    }
    return apply([{ type: 'sent', id }])
  }

  return watch(({ drafts }) => {
    for (const draft of drafts) {
      if (draft.sendOn !== deviceId || draft.sendingTo || inFlight.has(draft.id)) continue
      inFlight.add(draft.id)
      // Start only after everybody has been told of this snapshot.
      void Promise.resolve()
        .then(() => carryOut(draft))
        .catch(captureFor('drafts'))
        .finally(() => inFlight.delete(draft.id))
    }
  })
}

async function isNewHere({ id, updatedAt }: Pick<Draft, 'id' | 'updatedAt'>): Promise<boolean> {
  let isNew = false
  await updateJsonRecord(notedHere('asked-sends.json'), (noted) => {
    isNew = noted[id] !== updatedAt
    // These requests have expired, so forget them.
    const old = Object.entries(noted).filter(([, at]) => Date.now() - Number(at) > SEND_FRESH_MS)
    return isNew ? { ...Object.fromEntries(old.map(([each]) => [each, undefined])), [id]: updatedAt } : undefined
  })
  return isNew
}
