import { markChatUnread } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { matchScreen } from '../../../src/shared/screen-routes.ts'
import { publisher } from '../../base/publisher.ts'
import { getAppWindows, hasAppWindows } from '../windows/current-windows.ts'

/**
 * Marks chats as unread when they come to rest with something new while the person isn't looking at them. If a window shows the chat, that
 * window marks it as read. Returns a function that stops it.
 */
export function startUnreadMarks(isLookedAt: (chatId: ChatId) => boolean = isUpInFront): () => void {
  return publisher.subscribe('chat.settled', ({ by, id }) => {
    // A person who stopped the turn has seen the chat.
    if (!by && !isLookedAt(id)) void markChatUnread(id)
  })
}

function isUpInFront(chatId: ChatId): boolean {
  const window = hasAppWindows() ? getAppWindows().focused() : undefined
  const href = window && getAppWindows().hrefUpIn(window)
  const screen = href === undefined ? undefined : matchScreen(href)
  return screen?.kind === 'chat' && screen.chat === chatId
}
