import type { z } from 'zod'
import { createIdSchema } from './id-schema.ts'
import { nextUlid } from './mint.ts'

const PREFIX = { session: 'ses_', message: 'msg_', part: 'prt_', tab: 'tab_' }

/**
 * The ids of everything in a chat's records. Ids of the same kind sort by creation, which determines the order of messages, parts and
 * sessions. No id is ever reused.
 */
export const StoreId = {
  SessionSchema: createIdSchema(PREFIX.session, 'SessionId'),
  MessageSchema: createIdSchema(PREFIX.message, 'MessageId'),
  PartSchema: createIdSchema(PREFIX.part, 'PartId'),
  TabSchema: createIdSchema(PREFIX.tab, 'TabId'),
  newSessionId: () => `${PREFIX.session}${nextUlid()}` as SessionId,
  newMessageId: () => `${PREFIX.message}${nextUlid()}` as MessageId,
  newPartId: () => `${PREFIX.part}${nextUlid()}` as PartId,
  newTabId: () => `${PREFIX.tab}${nextUlid()}` as TabId,
}

export type SessionId = z.infer<typeof StoreId.SessionSchema>
export type MessageId = z.infer<typeof StoreId.MessageSchema>
export type PartId = z.infer<typeof StoreId.PartSchema>
export type TabId = z.infer<typeof StoreId.TabSchema>
