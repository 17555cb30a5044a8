import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { MessageCircleQuestionMark, MessageCircleWarning } from 'lucide-react'
import type { ReactNode } from 'react'
import { DOTS, STANDING } from '../chat-list/row/row-marks.tsx'
import { PlaceIcon } from '../place-icon.tsx'

/** What a chat's tab tells of it in place of its plain icon. */
export type ChatTabMark = 'asks' | 'failed' | 'limited' | 'working' | 'unread'

/** What waits for the person comes before what goes on without them. */
export function chatTabMark({ status, unread, working }: Pick<ChatListRow, 'status' | 'unread' | 'working'>): ChatTabMark | undefined {
  if (status === 'waiting') return 'asks'
  if (working) return 'working'
  if (status === 'failed' || status === 'limited') return status
  return unread ? 'unread' : undefined
}

const Dotted = ({ look }: { look: string }) => (
  <span className="relative">
    <PlaceIcon place="chat" />
    <span className={`absolute -top-0.75 -right-0.75 size-1.75 rounded-full ${look}`} />
  </span>
)

/** Each drawn once, so that a tab whose chat goes on as it was is not drawn anew. */
export const CHAT_TAB_MARKS: Readonly<Record<ChatTabMark, { icon: ReactNode; state: string }>> = {
  asks: { icon: <MessageCircleQuestionMark className="text-warning-ink" />, state: STANDING.waiting },
  failed: { icon: <MessageCircleWarning className="text-destructive-ink" />, state: STANDING.failed },
  limited: { icon: <MessageCircleWarning className="text-destructive-ink" />, state: STANDING.limited },
  working: { icon: <Dotted look={DOTS.working.look} />, state: DOTS.working.words },
  unread: { icon: <Dotted look={DOTS.unread.look} />, state: DOTS.unread.words },
}
