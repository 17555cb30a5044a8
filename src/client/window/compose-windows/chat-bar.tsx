import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { MessageCircle } from 'lucide-react'
import { chatListOptions } from '../../common/chats/chat-list-options.ts'
import { RowDot } from '../../features/chat/list/row/row-marks.tsx'
import { FootBar } from '../frame/foot-bar.tsx'

type ChatBarProps = { chatId: ChatId; onClose: () => void; onOpen: () => void; right: number }

/** A minimised chat, as a bar at the bottom of the window. It has the dot of the chat's row, which says all that happens there. */
export function ChatBar({ chatId, onClose, onOpen, right }: ChatBarProps) {
  const { data: chat } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chatId) })
  const icon = <MessageCircle className="shrink-0" size={14} />
  return (
    <FootBar
      closeLabel="Close chat"
      icon={chat ? <RowDot chat={chat} className="mx-[3.5px] shrink-0" density="one" otherwise={icon} /> : icon}
      label={chat?.title || 'Chat'}
      onClose={onClose}
      onOpen={onOpen}
      placement={{ right }}
    />
  )
}
