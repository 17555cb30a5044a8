import type { PartMetadata } from '@tesselwick/workspace/lib/session-message/part.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { useChangeCardUndo, type CardUndo } from './use-change-card-undo.ts'

const SAID = { all: 'Put back as it was', some: 'Put back, except for what has changed since' }

type Card = {
  /** Absent where the transcript is drawn outside a chat: such a card offers no Undo. */
  chatId: string | undefined
  cardOf: 'chat' | 'project' | 'memory'
  part: { metadata: Pick<PartMetadata, 'id' | 'messageId' | 'sessionId'> }
  undoneBefore: boolean
}

/** The Undo of a card of the transcript, which its part addresses. */
export function useCardUndo({ cardOf, chatId, part, undoneBefore }: Card): CardUndo | undefined {
  const id = ChatIdSchema.safeParse(chatId).data
  const { id: partId, messageId, sessionId } = part.metadata
  const undo = useChangeCardUndo({
    call: async () =>
      id ? rpcClient.workspace.chats.undoChanges.call({ cardOf, id, messageId, partId, sessionId }) : { skipped: 0, undone: 0 },
    said: SAID,
    undoneBefore,
  })
  return id && undo
}
