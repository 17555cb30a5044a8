import { resolveChat } from '../../chats/chat-index.ts'
import { chatTitle } from '../../chats/chat-info.ts'
import { ChatIdSchema } from '../../ids/folder-name.ts'
import { listedChats } from '../listed-chats.ts'

/** The titles of chats as the chat list shows them, by id. Null for ids that belong to no chat. */
export async function chatTitles(chatIds: readonly (string | null)[]): Promise<Record<string, string | null>> {
  const ids = Array.from(new Set(chatIds)).filter((id) => id !== null)
  const chats = await Promise.all(
    ids.map(async (id) => {
      const chat = ChatIdSchema.safeParse(id).success ? resolveChat(id) : undefined
      return { id, chat, title: chat && (await chatTitle(chat)) }
    }),
  )
  // Chats without a title are shown with their first message.
  const unnamed = await listedChats(chats.flatMap(({ chat, title }) => (chat && !title ? [chat] : [])))
  return Object.fromEntries(chats.map(({ chat, id, title }) => [id, title ?? (chat && unnamed.get(chat)?.title) ?? null]))
}
