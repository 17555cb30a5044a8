import { StoreId, type MessageId, type PartId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

// Defines the keys of rows in an old chat store. The parts of a key are separated by colons, which never occur in ids.

export const MESSAGES_KEY = 'messages'
const SESSIONS_KEY = 'sessions'
const PARTS_KEY = 'parts'

/** The row that says how many migrations were applied to the store. */
export const VERSION_KEY = 'version'
/** Rows with which a store manages itself, whatever chat it contains. */
export const BOOKKEEPING: ReadonlySet<string> = new Set([VERSION_KEY])

export const StorageKey = {
  sessions: (): string => SESSIONS_KEY,
  session: (session: SessionId): string => `${SESSIONS_KEY}:${session}`,
  messages: (session: SessionId): string => `${MESSAGES_KEY}:${session}`,
  message: (session: SessionId, message: MessageId): string => `${MESSAGES_KEY}:${session}:${message}`,
  parts: (session: SessionId, message: MessageId): string => `${PARTS_KEY}:${session}:${message}`,
  part: (session: SessionId, message: MessageId, part: PartId): string => `${PARTS_KEY}:${session}:${message}:${part}`,
  browserState: (session: SessionId): string => `browser-state:${session}`,
  // Notes of earlier builds, which nothing reads any more.
  backgroundProcessesReported: (session: SessionId): string => `background-processes-reported:${session}`,
  memoryReported: (session: SessionId): string => `memory-reported:${session}`,
  chatAppsBaseline: (session: SessionId): string => `chat-apps-baseline:${session}`,

  // These throw if the key doesn't contain such an id.
  extractSessionId: (key: string): SessionId => StoreId.SessionSchema.parse(lastKeyPart(key)),
  extractMessageId: (key: string): MessageId => StoreId.MessageSchema.parse(lastKeyPart(key)),
  extractPartId: (key: string): PartId => StoreId.PartSchema.parse(lastKeyPart(key)),
  extractMessageSessionId: (key: string): SessionId => StoreId.SessionSchema.parse(key.split(':')[1]),
  /** Returns the session to which a row belongs, if any. */
  sessionOf: (key: string): SessionId | undefined => StoreId.SessionSchema.safeParse(key.split(':')[1]).data,
}

/** Returns the last part of a key, which identifies the row among others of its kind. */
export const lastKeyPart = (key: string): string => key.slice(key.lastIndexOf(':') + 1)
/** Returns the kind of row that a key names. */
export const kindOf = (key: string): string => key.split(':', 1)[0]
