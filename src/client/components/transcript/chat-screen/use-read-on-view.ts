import { useEffect, useRef } from 'react'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { rpcClient } from '../../../rpc/client.ts'

/** A glance in passing is no reading. */
const LOOK_MS = 600

type Looked = { chatId: ChatId; isUp: boolean }
type Look = Looked & { before: Looked | undefined; unread: boolean; unreadByUser: boolean }

/** How long a chat must be looked at before it counts as read; nothing when it is not to be marked now. */
export function readDelay({ before, chatId, isUp, unread, unreadByUser }: Look): number | undefined {
  if (!isUp || !(unread || unreadByUser)) return undefined
  // Who marks the chat in front of them as unread wants to find it so: only coming back to it reads it.
  const stayed = before?.isUp === true && before.chatId === chatId
  return unreadByUser && stayed ? undefined : LOOK_MS
}

type ReadOnView = { chat: Pick<ChatListRow, 'unread' | 'unreadByUser'> | undefined; chatId: ChatId; isUp: boolean }

/** Marks a chat read once it has been looked at, in a window that shows. */
export function useReadOnView({ chat, chatId, isUp }: ReadOnView): void {
  const before = useRef<Looked>(undefined)
  const { unread = false, unreadByUser = false } = chat ?? {}
  useEffect(() => {
    const delay = readDelay({ before: before.current, chatId, isUp, unread, unreadByUser })
    before.current = { chatId, isUp }
    if (delay === undefined) return undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    const look = () => {
      clearTimeout(timer)
      if (document.visibilityState !== 'visible') return
      timer = setTimeout(() => void rpcClient.workspace.chats.read.call({ id: chatId }).catch(captureException), delay)
    }
    look()
    document.addEventListener('visibilitychange', look)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [chatId, isUp, unread, unreadByUser])
}
