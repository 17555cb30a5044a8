import type { ChatId } from '../ids/folder-name.ts'
import { StoreId, type MessageId, type PartId, type SessionId } from '../ids/store-id.ts'
import { writingChatRecords } from '../records/write/this-chat-records.ts'

// Ids for what is added to a chat. They come after everything that the chat has, also if a wrong clock has dated that ahead.

const orderOf = (chatId: ChatId) => writingChatRecords()?.orderOf(chatId)

export const newSessionIn = (chatId: ChatId): SessionId => StoreId.newSessionId(orderOf(chatId))
export const newMessageIn = (chatId: ChatId): MessageId => StoreId.newMessageId(orderOf(chatId))
export const newPartIn = (chatId: ChatId): PartId => StoreId.newPartId(orderOf(chatId))
