import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { MessageCircle } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { chatListOptions } from '../../common/chats/chat-list-options.ts'
import { CHAT_MARKS, chatMarkOf } from '../frame/chat-marks.tsx'
import { FootBar } from '../frame/foot-bar.tsx'

type ChatBarProps = { chatId: ChatId; onClose: () => void; onOpen: () => void; right: number }

/** A minimised chat, as a bar at the bottom of the window. It has the mark of the chat's tab, which says all that happens there. */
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
  const mark = chat && chatMarkOf(chat)
  return (
    <FootBar
      closeLabel="Close chat"
      icon={
        mark ? (
          <span className="flex shrink-0 [&_svg]:size-3.5">
            {CHAT_MARKS[mark].icon}
            <span className="sr-only">{CHAT_MARKS[mark].state}</span>
          </span>
        ) : (
          <MessageCircle className="shrink-0" size={14} />
        )
      }
      label={chat?.title || 'Chat'}
      onClose={onClose}
      onOpen={onOpen}
      placement={{ right }}
    />
  )
}
