import type { z } from 'zod'
import type { ChatOrder } from './chat-order.ts'
import { createIdSchema } from './id-schema.ts'
import { nextUlid } from './mint.ts'

const PREFIX = { session: 'ses_', message: 'msg_', part: 'prt_', tab: 'tab_' }

/**
 * The ids of everything in a chat's records. Ids of the same kind sort by creation, which determines the order of messages, parts and
 * sessions. No id is ever reused. For a chat that exists, pass its order (see `new-ids.ts`).
 */
export const StoreId = {
  SessionSchema: createIdSchema(PREFIX.session, 'SessionId'),
  MessageSchema: createIdSchema(PREFIX.message, 'MessageId'),
  PartSchema: createIdSchema(PREFIX.part, 'PartId'),
  TabSchema: createIdSchema(PREFIX.tab, 'TabId'),
  newSessionId: (order?: ChatOrder) => `${PREFIX.session}${next(order)}` as SessionId,
  newMessageId: (order?: ChatOrder) => `${PREFIX.message}${next(order)}` as MessageId,
  newPartId: (order?: ChatOrder) => `${PREFIX.part}${next(order)}` as PartId,
  newTabId: () => `${PREFIX.tab}${nextUlid()}` as TabId,
}

const next = (order: ChatOrder | undefined) => order?.nextUlid() ?? nextUlid()

export type SessionId = z.infer<typeof StoreId.SessionSchema>
export type MessageId = z.infer<typeof StoreId.MessageSchema>
export type PartId = z.infer<typeof StoreId.PartSchema>
export type TabId = z.infer<typeof StoreId.TabSchema>
