import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { STANDING } from '@tesselwick/workspace/lib/chat-list/rows/chat-status.ts'
import { MessageCircleQuestionMark, MessageCircleWarning } from 'lucide-react'
import type { ReactNode } from 'react'
import { PlaceIcon } from '../../common/screen-names/place-icon.tsx'
import { DOTS } from '../../features/chat/list/row/row-marks.tsx'

/** A chat's state, as shown by the icon of its tab or of its bar at the bottom of the window. */
export type ChatMark = 'asks' | 'failed' | 'limited' | 'working' | 'unread'

/** Something that waits for the person takes precedence over work in progress. */
export function chatMarkOf({ status, unread, working }: Pick<ChatListRow, 'status' | 'unread' | 'working'>): ChatMark | undefined {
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

/** Constant elements, so that a tab re-renders only when its chat's state changes. */
export const CHAT_MARKS: Readonly<Record<ChatMark, { icon: ReactNode; state: string }>> = {
  asks: { icon: <MessageCircleQuestionMark className="text-warning-ink" />, state: STANDING.waiting },
  failed: { icon: <MessageCircleWarning className="text-destructive-ink" />, state: STANDING.failed },
  limited: { icon: <MessageCircleWarning className="text-destructive-ink" />, state: STANDING.limited },
  working: { icon: <Dotted look={DOTS.working.look} />, state: DOTS.working.words },
  unread: { icon: <Dotted look={DOTS.unread.look} />, state: DOTS.unread.words },
}
