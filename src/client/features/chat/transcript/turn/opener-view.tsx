import { memo } from 'react'
import type { TurnOpener } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import { isNoteDrawn, NoteRow } from '../notes/note-row.tsx'
import { SentFileChips, SentFolderChips } from '../user-message/sent-chips.tsx'
import { MessageBubble, UserMessage } from '../user-message/user-message.tsx'
import { useTurnPieces } from './turn-pieces.ts'

/** The message that began a turn: its attachments, its text, and what else it told the agent. */
export const OpenerView = memo(function OpenerView({ chatId, opener }: { chatId: string; opener: TurnOpener }) {
  const { SentChips } = useTurnPieces()
  const { chips, files, folders, fromChat, notes, text } = opener
  const isSentWith = files.length > 0 || folders.length > 0 || (SentChips !== undefined && chips.length > 0)
  return (
    <div className="flex flex-col items-end gap-1.5">
      {isSentWith && (
        <div className="flex flex-wrap justify-end gap-1.5 empty:hidden" data-slot="sent-with-message">
          {SentChips && chips.length > 0 && <SentChips chatId={chatId} chips={chips} />}
          <SentFolderChips folders={folders} />
          <SentFileChips chatId={chatId} files={files} />
        </div>
      )}
      {fromChat && <AssignmentBubble fromChat={fromChat} />}
      {text && <UserMessage part={text} />}
      {notes.map((part) => isNoteDrawn(part) && <NoteRow chatId={chatId} key={part.metadata.id} part={part} />)}
    </div>
  )
})

/** The instructions that the chat gave a task. The person didn't write them. */
const AssignmentBubble = ({ fromChat }: { fromChat: NonNullable<TurnOpener['fromChat']> }) => (
  <div className="flex w-full flex-col items-end gap-1" data-slot="user-message-content">
    <span className="pr-1 text-xs text-muted-foreground select-none">
      {fromChat.kind === 'assignment' ? 'Assignment from the chat' : 'From the chat'}
    </span>
    <MessageBubble tone="chat">{fromChat.text}</MessageBubble>
  </div>
)
