import { StoreId, type MessageId, type PartId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

// How the rows of an old chat store are named: the parts of a key are joined by colons, which no id holds.

export const MESSAGES_KEY = 'messages'
const SESSIONS_KEY = 'sessions'
const PARTS_KEY = 'parts'

/** Under it lies how many migrations were applied to the store. */
export const VERSION_KEY = 'version'
/** The rows that a store keeps for itself, whatever chat it holds. */
export const BOOKKEEPING: ReadonlySet<string> = new Set([VERSION_KEY])

export const StorageKey = {
  sessions: (): string => SESSIONS_KEY,
  session: (session: SessionId): string => `${SESSIONS_KEY}:${session}`,
  messages: (session: SessionId): string => `${MESSAGES_KEY}:${session}`,
  message: (session: SessionId, message: MessageId): string => `${MESSAGES_KEY}:${session}:${message}`,
  parts: (session: SessionId, message: MessageId): string => `${PARTS_KEY}:${session}:${message}`,
  part: (session: SessionId, message: MessageId, part: PartId): string => `${PARTS_KEY}:${session}:${message}:${part}`,
  browserState: (session: SessionId): string => `browser-state:${session}`,
  // What earlier builds noted for themselves. Nothing reads it.
  backgroundProcessesReported: (session: SessionId): string => `background-processes-reported:${session}`,
  memoryReported: (session: SessionId): string => `memory-reported:${session}`,
  chatAppsBaseline: (session: SessionId): string => `chat-apps-baseline:${session}`,

  // These throw for a key that names no such id.
  extractSessionId: (key: string): SessionId => StoreId.SessionSchema.parse(lastOf(key)),
  extractMessageId: (key: string): MessageId => StoreId.MessageSchema.parse(lastOf(key)),
  extractPartId: (key: string): PartId => StoreId.PartSchema.parse(lastOf(key)),
  extractMessageSessionId: (key: string): SessionId => StoreId.SessionSchema.parse(key.split(':')[1]),
  /** The session that a row belongs to, if it does to one. */
  sessionOf: (key: string): SessionId | undefined => StoreId.SessionSchema.safeParse(key.split(':')[1]).data,
}

/** The last part of a key, which names the row among its like. */
export const lastOf = (key: string): string => key.slice(key.lastIndexOf(':') + 1)
/** What kind of row a key names. */
export const kindOf = (key: string): string => key.split(':', 1)[0]
