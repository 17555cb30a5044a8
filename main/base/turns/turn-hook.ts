import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { StopNotice } from '@tesselwick/workspace/lib/topics.ts'

/** One session of a chat: the chat's own, or a task's. */
export type OfSession = { chatId: ChatId; sessionId: SessionId }

/** How a run of turns came to its end. */
export type EndedTurn = OfSession & {
  /** The session's own stored messages. */
  messages: readonly SessionMessage[]
  /** The turn's last reply, where what sums the turn up is written. */
  lastStep?: MessageId
  notice?: StopNotice
}

/** What other rooms do as a session's turn begins and ends. A failure is reported and holds up nothing. */
export type TurnHook = {
  /** Before the first step. */
  begins?: (turn: OfSession) => Promise<void> | void
  /** After the last of a reply's calls. Only what goes on in the background may still work for the turn. */
  callsEnd?: (turn: OfSession) => Promise<void> | void
  /** After the last write of the last step, before anybody hears that the turn is over. */
  ends?: (turn: EndedTurn) => Promise<void> | void
}
