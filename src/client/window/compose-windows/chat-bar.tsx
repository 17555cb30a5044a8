import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { MessageCircle } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { chatListOptions } from '../../common/chats/chat-list-options.ts'
import { RowDot } from '../../features/chat/list/row/row-marks.tsx'
import { FootBar } from '../frame/foot-bar.tsx'

type ChatBarProps = { chatId: ChatId; onClose: () => void; onOpen: () => void; right: number }

/** A minimised chat, as a bar at the bottom of the window. It has the dot of the chat's row, which says all that happens there. */
export function ChatBar({ chatId, onClose, onOpen, right }: ChatBarProps) {
  const { data: chat } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chatId) })
  // The list gets a new chat a moment later, and old ones in steps.
  const [wasListed, setListed] = useState(false)
  if (chat && !wasListed) setListed(true)
  const isDeleted = wasListed && !chat
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (isDeleted) close()
  }, [isDeleted])
  const icon = <MessageCircle size={14} />
  return (
    <FootBar
      closeLabel="Close chat"
      icon={
        // The dot is made for the colours of the list, so it lies on them here, too.
        <span className="grid size-3.5 shrink-0 place-items-center rounded-full has-data-dot:bg-background">
          {chat ? <RowDot chat={chat} className="" density="one" otherwise={icon} /> : icon}
        </span>
      }
      label={chat?.title || 'Chat'}
      onClose={onClose}
      onOpen={onOpen}
      placement={{ right }}
    />
  )
}
