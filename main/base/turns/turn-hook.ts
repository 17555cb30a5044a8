import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { StopNotice } from '@tesselwick/workspace/lib/topics.ts'

/** One session of a chat: the chat's own, or a task's. */
export type OfSession = { chatId: ChatId; sessionId: SessionId }

/** Describes how a turn ended. */
export type EndedTurn = OfSession & {
  /** The session's own stored messages. */
  messages: readonly SessionMessage[]
  /** The turn's last reply, onto which summaries of the turn are written. */
  lastStep?: MessageId
  notice?: StopNotice
  /** Where its changes were noted. The session may be in its next turn already, if this one was stopped and took long to end. */
  journal?: string
}

/** Lets other rooms act when a session's turn begins and ends. Failures are reported and don't stop the turn. */
export type TurnHook = {
  /** Called before the first step. */
  begins?: (turn: OfSession) => Promise<void> | void
  /** Called after the last of a reply's calls. Only background processes may still be working for the turn. */
  callsEnd?: (turn: OfSession) => Promise<void> | void
  /** Called after the last step has been written, before the end of the turn is announced. */
  ends?: (turn: EndedTurn) => Promise<void> | void
}
