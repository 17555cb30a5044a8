import { resolveChat } from '../../chats/chat-index.ts'
import { chatTitle } from '../../chats/chat-info.ts'
import { ChatIdSchema } from '../../ids/folder-name.ts'
import { listedChats } from '../listed-chats.ts'

/** The titles of the chats that a page names, as the list of chats has them; null for an id that names none. */
export async function chatTitles(chatIds: readonly (string | null)[]): Promise<Record<string, string | null>> {
  const ids = Array.from(new Set(chatIds)).filter((id) => id !== null)
  const chats = await Promise.all(
    ids.map(async (id) => {
      const chat = ChatIdSchema.safeParse(id).success ? resolveChat(id) : undefined
      return { id, chat, title: chat && (await chatTitle(chat)) }
    }),
  )
  // Those that nobody has named go by what was first asked in them.
  const unnamed = await listedChats(chats.flatMap(({ chat, title }) => (chat && !title ? [chat] : [])))
  return Object.fromEntries(chats.map(({ chat, id, title }) => [id, title ?? (chat && unnamed.get(chat)?.title) ?? null]))
}
