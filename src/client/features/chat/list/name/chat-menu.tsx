/*
 * Fills the menu at a chat's name with the shared entries. It passes the plain row actions, so
 * archiving from here changes the chat without calling a list's handlers.
 */
import { useQueryClient } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { dropdownMenuComponents } from '../../../../kit/ui/menu-components.ts'
import { ChatMenuItems, rowActionsOf } from '../row/row-actions.tsx'

/** The menu behind the caret after a chat's name. */
export function ChatMenu({ chat, onRename }: { chat: ChatListRow; onRename: () => void }) {
  const client = useQueryClient()
  return (
    <ChatMenuItems actions={rowActionsOf(client, chat)} chat={chat} client={client} menu={dropdownMenuComponents} onRename={onRename} />
  )
}
