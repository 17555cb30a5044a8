import { chatTitle } from '../../chats/chat-info.ts'
import { ChatIdSchema } from '../../ids/folder-name.ts'

/** The titles of the chats that a page names; null for an id that names none, or for a chat without a title. */
export async function chatTitles(chatIds: readonly (string | null)[]): Promise<Record<string, string | null>> {
  const ids = Array.from(new Set(chatIds)).filter((id) => id !== null)
  const titles = ids.map(async (id) => [id, ChatIdSchema.safeParse(id).success ? ((await chatTitle(id)) ?? null) : null] as const)
  return Object.fromEntries(await Promise.all(titles))
}
