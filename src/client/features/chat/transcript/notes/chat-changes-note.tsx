/*
 * Turns the flat list of changes in a part into a card with one row per chat and one line per
 * change. The undo state is shared: it drives the card's button and also reaches the wording of
 * each line. Names prefer the components from the turn's context and fall back to what the part
 * recorded.
 */
import { MessageCircle, MessagesSquare } from 'lucide-react'
import { useContext, type ReactNode } from 'react'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ChatChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { chatChangesHeading } from '@tesselwick/workspace/lib/transcript/chat-changes.ts'
import { chatHref } from '../../../../../shared/screen-routes.ts'
import { WindowContext } from '../../../../common/tabs/context.ts'
import { useTurnPieces, type TurnPieces } from '../turn/turn-pieces.ts'
import { useCardUndo } from '../undo/use-card-undo.ts'
import { ChangeCard, ChangeRow, RowGlyph, useShown } from './change-card.tsx'

/** Lists what a turn did to other chats, with one row that opens each chat. */
export function ChatChangesNote({ chatId, part }: { chatId?: string; part: DataPart<'chatChanges'> }) {
  const { changes, undone } = part.data
  const window = useContext(WindowContext)
  // Groups keep the order in which chats first appear. Changes to chats a, b, a give two rows, the
  // first with two lines, so the limit on shown rows counts chats, not changes.
  const chats = Map.groupBy(changes, ({ chat }) => chat)
  const { ChatName, ProjectName } = useTurnPieces()
  const { shown, ...more } = useShown([...chats])
  const undo = useCardUndo({ cardOf: 'chat', chatId, part, undoneBefore: undone !== undefined })
  return (
    <ChangeCard heading={chatChangesHeading(changes)} icon={MessagesSquare} slot="chat-changes" undo={undo} {...more}>
      {shown.map(([chat, own]) => {
        // An id that fails the schema leaves this undefined, and the row is then shown without
        // opening anything.
        const id = ChatIdSchema.safeParse(chat).data
        // Stands in when no current title can be looked up: the title this turn gave the chat, if
        // it renamed it.
        const named = own.find(({ field }) => field === 'title')?.after?.toString() ?? 'A chat'
        return (
          <ChangeRow
            key={chat}
            lead={<RowGlyph icon={MessageCircle} />}
            lines={own.map((change) => changeWords(change, undo?.undone ?? false, ProjectName))}
            name={ChatName ? <ChatName chat={chat}>{named}</ChatName> : named}
            onOpen={id && window ? () => window.openScreen(chatHref(id)) : undefined}
          />
        )
      })}
    </ChangeCard>
  )
}

function changeWords(change: ChatChange, isUndone: boolean, ProjectName: TurnPieces['ProjectName']): ReactNode {
  switch (change.field) {
    case 'title':
      // The row's name already shows the chat's title, so the line adds only the old one.
      return `Renamed from “${change.before}”`
    case 'archived':
      return change.after ? 'Archived' : 'Unarchived'
    case 'starred':
      return change.after ? 'Starred' : 'Unstarred'
    case 'project':
      // A null `after` means the chat left its project, so the name has to come from `before`. For
      // a move from p1 to p2 the line names p2, and for a removal from p1 it names p1.
      return (
        <>
          {change.after === null ? 'Removed from ' : 'Moved to '}
          {ProjectName ? <ProjectName id={change.after ?? change.before} isUndone={isUndone} /> : 'a project'}
        </>
      )
  }
}
