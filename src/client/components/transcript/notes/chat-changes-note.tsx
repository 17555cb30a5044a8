/*
 * Groups the changes of one data part by chat and passes the groups through `useShown` into a
 * card, so the card's limit counts chats and not single changes. Each group becomes a row with one
 * line per change, worded by `changeWords`.
 */
import { MessageCircle, MessagesSquare } from 'lucide-react'
import { useContext, type ReactNode } from 'react'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ChatChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { chatChangesHeading } from '@tesselwick/workspace/lib/transcript/chat-changes.ts'
import { chatHref } from '../../../../shared/screen-routes.ts'
import { WindowContext } from '../../window/context.ts'
import { useTurnPieces } from '../turn/turn-pieces.ts'
import { ChangeCard, ChangeRow, RowGlyph, useShown } from './change-card.tsx'

/** What a turn did to other chats: one row for each, which leads to it. */
export function ChatChangesNote({ part: { data } }: { part: DataPart<'chatChanges'> }) {
  const window = useContext(WindowContext)
  // A Map keeps the order of insertion, so chats stand in the order of their first change.
  const chats = Map.groupBy(data.changes, ({ chat }) => chat)
  const { ChatName } = useTurnPieces()
  const { shown, ...more } = useShown([...chats])
  return (
    <ChangeCard heading={chatChangesHeading(data.changes)} icon={MessagesSquare} slot="chat-changes" {...more}>
      {shown.map(([chat, changes]) => {
        // An id that fails the schema leaves `data` undefined: the row is still drawn, but opens
        // nothing.
        const id = ChatIdSchema.safeParse(chat).data
        // A chat that was not renamed here, or whose new title is null, is called “A chat”.
        const named = changes.find(({ field }) => field === 'title')?.after?.toString() ?? 'A chat'
        return (
          <ChangeRow
            key={chat}
            lead={<RowGlyph icon={MessageCircle} />}
            lines={changes.map(changeWords)}
            name={ChatName ? <ChatName chat={chat}>{named}</ChatName> : named}
            onOpen={id && window ? () => window.openScreen(chatHref(id)) : undefined}
          />
        )
      })}
    </ChangeCard>
  )
}

function changeWords(change: ChatChange): ReactNode {
  switch (change.field) {
    case 'title':
      return `Renamed from “${change.before}”`
    case 'archived':
      return change.after ? 'Archived' : 'Unarchived'
    case 'starred':
      return change.after ? 'Starred' : 'Unstarred'
    // Only null reads as a removal. Any other value counts as a move.
    case 'project':
      return change.after === null ? 'Removed from a project' : 'Moved to a project'
  }
}
