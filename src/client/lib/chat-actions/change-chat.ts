import type { QueryClient } from '@tanstack/react-query'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ChatListPosition } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast, type ToastOptions } from '../../components/ui/toast/index.ts'
import { reasonOf } from '../../rpc/reason-of.ts'
import { paintChatRow, type RowChange } from '../chat-list/chat-list-state.ts'

type ChatChange = {
  id: ChatId
  /** What the chat's row shows at once. */
  shows: RowChange
  request: () => Promise<{ at?: ChatListPosition }>
  /** What is said when the request fails, and what the person can do then. */
  failed: string
  wayOut?: ToastOptions
}

/** Changes a chat of the list, and takes back what its row showed when that fails. Answers whether it went through. */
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
/** A chat's name as a notice says it: some are thousands of letters long. */
export const nameInNotice = (title: string): string =>
  title.length <= NAME_LENGTH ? title : `${startOfText(title, NAME_LENGTH).trimEnd()}…`
