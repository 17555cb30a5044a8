import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PartMetadata } from '@tesselwick/workspace/lib/session-message/part.ts'
import { useTurnPieces, type CardAddress } from '../turn/turn-pieces.ts'
import { useChangeCardUndo, type CardUndo } from './use-change-card-undo.ts'

const SAID = { all: 'Put back as it was', some: 'Put back, except for what has changed since' }

type Card = Pick<CardAddress, 'cardOf'> & {
  /** Undefined if the transcript is drawn outside a chat. The card then has no Undo. */
  chatId: string | undefined
  part: { metadata: Pick<PartMetadata, 'id' | 'messageId' | 'sessionId'> }
  undoneBefore: boolean
}

/** The Undo of a card in the transcript, which is identified by its part. */
export function useCardUndo({ cardOf, chatId, part, undoneBefore }: Card): CardUndo | undefined {
  const { undoCard } = useTurnPieces()
  const id = ChatIdSchema.safeParse(chatId).data
  const { id: partId, messageId, sessionId } = part.metadata
  const undo = useChangeCardUndo({
    call: async () => (id && undoCard ? undoCard({ cardOf, id, messageId, partId, sessionId }) : { skipped: 0, undone: 0 }),
    said: SAID,
    undoneBefore,
  })
  return id && undoCard && undo
}
