import type { ChatId } from './ids/folder-name.ts'
import type { MessageId, SessionId } from './ids/store-id.ts'

/** A change to a chat. Readers should read the whole chat again, or only `message` if it is set. */
export type RecordChange = {
  id: ChatId
  /**
   * What changed. `session`: the chat's records. `agent`: whether its agent is working. `state`: this computer's state of the chat.
   * `settings`: the chat's permissions.
   */
  kind: 'session' | 'agent' | 'state' | 'settings'
  message?: { id: MessageId; sessionId: SessionId; removed: boolean }
  /** The change is only in memory, because a reply is still arriving. */
  live?: true
}

/** Who stopped a session's turn: the person, the agent of the chat that owns the task, or the app when it quit. */
export type Stopper = 'person' | 'agent' | 'app'

export type StopNotice = {
  by: Stopper
  /** Whether the chat that owns the stopped task is told about it. */
  wakesChat: boolean
}

/** The topics that this package publishes and subscribes to. Topics without any data have the payload null. */
export type WorkspaceTopics = {
  'record.changed': RecordChange
  /**
   * An earlier process ended without finishing the turns of these sessions. Their unfinished replies have now been closed. There are none if
   * it ended before the chat's agent began to answer.
   */
  'sessions.cutOff': { id: ChatId; sessionIds: SessionId[] }
  /** A session has finished its turns. `notice` is set if it was stopped. */
  'session.done': { id: ChatId; sessionId: SessionId; notice?: StopNotice }
  /** The chat's agent has stopped working and has written something since it last did. `by` is set if its turn was stopped. */
  'chat.settled': { id: ChatId; sessionId: SessionId; by?: Stopper }
  'memory.changed': null
  /** The data or the connection of an app changed, on this or another computer. */
  'app.updated': null
  'app.catalogChanged': null
}
