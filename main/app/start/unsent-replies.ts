import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { watchDrafts } from '../drafts/drafts.ts'

/** The chats to which the person wrote a reply that they haven't sent. */
let chats: ReadonlySet<ChatId> = new Set()

export const hasUnsentReply = (chatId: ChatId): boolean => chats.has(chatId)

/** Returns a function that stops it. */
export const followUnsentReplies = (): (() => void) =>
  watchDrafts(({ drafts }) => {
    const written = drafts.filter(({ attached, words }) => words.trim() !== '' || attached?.length)
    chats = new Set(written.flatMap(({ chatId }) => chatId ?? []))
  })
