import { useQuery } from '@tanstack/react-query'
import { useCallback, type ReactNode } from 'react'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { chatListOptions } from '../../../lib/chat-list/chat-list-options.ts'

/** A chat's title as it is now, or what is given for one that the window's list does not hold. */
export function ChatName({ chat, children }: { chat: string; children: ReactNode }) {
  const select = useCallback((rows: readonly ChatListRow[]) => rows.find(({ id }) => id === chat)?.title, [chat])
  return useQuery({ ...chatListOptions, select }).data ?? children
}
