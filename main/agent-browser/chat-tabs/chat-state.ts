import { folderOf, resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatStatePath } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { recordChanged } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import { readJsonRecord, updateJsonRecord, type JsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { ChatState, ClosedTab, OpenedTab } from './contracts.ts'

const OpenedTabSchema: z.ZodType<OpenedTab> = z.object({
  id: z.string(),
  openedIn: StoreId.SessionSchema,
  usedByPerson: z.literal(true).optional(),
})
const ClosedTabSchema: z.ZodType<ClosedTab> = z.object({
  id: z.string(),
  reason: z.enum(['tabCap', 'turnEnd']),
  session: StoreId.SessionSchema.optional(),
  title: z.string().optional(),
  url: z.string(),
})

/** What this computer keeps about the chat's tabs, apart from its records. Undefined if the chat is gone. */
export async function getChatState(chatId: ChatId): Promise<ChatState> {
  if (!resolveChat(chatId)) return stateOf({})
  const read = await readJsonRecord(fileOf(chatId))
  return stateOf(read.kind === 'read' ? read.record : {})
}

/** Writes the lists that `change` returns. `change` always gets the current state; if it returns nothing, nothing is written. */
export async function updateChatState(chatId: ChatId, change: (state: ChatState) => Partial<ChatState> | undefined): Promise<void> {
  if (!resolveChat(chatId)) return
  let isWritten = false
  await updateJsonRecord(fileOf(chatId), (record) => {
    const changed = change(stateOf(record))
    isWritten = changed !== undefined
    return changed
  })
  if (isWritten) recordChanged(chatId, 'state')
}

const fileOf = (chatId: ChatId) => chatStatePath(folderOf(chatId), getWorkspaceConfig().deviceId as DeviceId)

const stateOf = ({ closedTabs, openedTabs }: JsonRecord): ChatState => ({
  closedTabs: readable(ClosedTabSchema, closedTabs),
  openedTabs: readable(OpenedTabSchema, openedTabs),
})

/** Drops the entries that this build can't read and keeps the others. */
const readable = <Entry>(schema: z.ZodType<Entry>, list: unknown): Entry[] =>
  Array.isArray(list) ? list.flatMap((entry) => schema.safeParse(entry).data ?? []) : []
