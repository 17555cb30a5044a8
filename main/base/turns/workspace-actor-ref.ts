import type { StopNotice } from '@tesselwick/workspace/lib/topics.ts'

/** Requests to a chat's agent from the rest of the main process. `id` is always the chat's. */
export type WorkspaceActorEvent<Message = unknown, Model = unknown> =
  /** `saved` means that the message is already in the session's log. `interrupt` cuts off the current step for it. */
  | { type: 'addMessage'; id: string; sessionId: string; message: Message; model: Model; saved: boolean; interrupt?: boolean }
  | { type: 'createSession'; id: string; sessionId: string; message: Message; model: Model }
  /** Answers the session as it is stored. With `ifIdle`, does nothing if the session already has a run. */
  | { type: 'runSession'; id: string; sessionId: string; model: Model; ifIdle?: boolean }
  /** `reason` is set if a chat stops its task. */
  | { type: 'stopSessions'; id: string; sessionId?: string; notice: StopNotice; reason?: 'chat' }
  | { type: 'registerBrowserTarget'; targetId: string }
  | { type: 'prepareToTrashChat'; id: string }
  | { type: 'removeChatBeingTrashed'; id: string }

/** A current run of one chat session. Its tags tell whether it is alive and whether it is working. */
type SessionActorView = { sessionId: string; active: boolean; working: boolean; tags: string[] }

/** The agents of an open workspace, as other rooms see them. */
export type WorkspaceActorRef = {
  send(event: WorkspaceActorEvent): void
  /** Returns the active sessions of a chat, including its tasks'. */
  sessionsOf(chatId: string): SessionActorView[]
  /** Returns the chats that have an active session. */
  liveChatIds(): string[]
  isBeingTrashed(chatId: string): boolean
  /**
   * Breaks off a session's current work for a message that the person sent meanwhile, and answers that. Returns false if no message waits,
   * or if the work is being broken off already.
   */
  turnToWaitingMessage(chatId: string, sessionId: string): boolean
}

/** Whether a chat or one of its tasks is in a turn. With a session, checks only that one. */
export function isWorking(workspaceRef: Pick<WorkspaceActorRef, 'sessionsOf'>, chatId: string, sessionId?: string): boolean {
  return workspaceRef.sessionsOf(chatId).some((session) => session.working && (!sessionId || session.sessionId === sessionId))
}
