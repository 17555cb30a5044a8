import type { QueryClient } from '@tanstack/react-query'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ChatListPosition } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast, type ToastOptions } from '../../kit/ui/toast/index.ts'
import { reasonOf } from '../base/rpc/reason-of.ts'
import { paintChatRow, type RowChange } from './chat-list-state.ts'

type ChatChange = {
  id: ChatId
  /** The change that the chat's row shows at once. */
  shows: RowChange
  request: () => Promise<{ at?: ChatListPosition }>
  /** The message if the request fails, and what the person can do then. */
  failed: string
  wayOut?: ToastOptions
}

/** Changes a chat of the list. If the request fails, its row goes back to what it showed before. Returns whether the request succeeded. */
export async function changeChat(client: QueryClient, { failed, id, request, shows, wayOut }: ChatChange): Promise<boolean> {
  const paint = paintChatRow(client, id, shows)
  try {
    const { at } = await request()
    paint.landed(at)
    return true
  } catch (cause) {
    paint.failed()
    toast.error(failed, { cause, description: reasonOf(cause) || undefined, ...wayOut })
    return false
  }
}

const NAME_LENGTH = 60
/** Shortens a chat's name for a notice. Some are thousands of letters long. */
export const nameInNotice = (title: string): string =>
  title.length <= NAME_LENGTH ? title : `${startOfText(title, NAME_LENGTH).trimEnd()}…`
