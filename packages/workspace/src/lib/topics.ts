import type { ChatId } from './ids/folder-name.ts'
import type { MessageId, SessionId } from './ids/store-id.ts'

/** Something of a chat changed. Live readers read the chat again, or only the message named. */
export type RecordChange = {
  id: ChatId
  /**
   * What changed: the chat's records, whether its agent is at work, this computer's state of the
   * chat, or what the chat is allowed.
   */
  kind: 'session' | 'agent' | 'state' | 'settings'
  message?: { id: MessageId; sessionId: SessionId; removed: boolean }
  /** The change is in memory alone: a reply that is still arriving. */
  live?: true
}

/** Who stopped a session's turn: the person, the chat that owns the task, or the app as it quit. */
export type Stopper = 'person' | 'agent' | 'app'

export type StopNotice = {
  by: Stopper
  /** Whether the chat that owns the stopped task hears of it as news. */
  wakesChat: boolean
}

/** The topics that the workspace library publishes or hears. Where there is nothing to say, the payload is null. */
export type WorkspaceTopics = {
  'record.changed': RecordChange
  /** A process that ended without quitting had left these sessions in a turn; they have been settled. */
  'sessions.cutOff': { id: ChatId; sessionIds: SessionId[] }
  /** A session's run of turns ended; with a notice when a stop ended it. */
  'session.done': { id: ChatId; sessionId: SessionId; notice?: StopNotice }
  /** A chat that was written since it last rested has come to rest; `by` tells that its turn was stopped. */
  'chat.settled': { id: ChatId; sessionId: SessionId; by?: Stopper }
  'memory.changed': null
  /** A record or connection of a connected app changed, here or on another computer. */
  'app.updated': null
  'app.catalogChanged': null
}
