import { useQuery } from '@tanstack/react-query'
import { useCallback, type ReactNode } from 'react'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { chatListOptions } from '../../../../common/chats/chat-list-options.ts'

/** A chat's current title, or `children` if the window's list doesn't include the chat. */
export function ChatName({ chat, children }: { chat: string; children: ReactNode }) {
  const select = useCallback((rows: readonly ChatListRow[]) => rows.find(({ id }) => id === chat)?.title, [chat])
  return useQuery({ ...chatListOptions, select }).data ?? children
}
