import type { StopNotice } from '@tesselwick/workspace/lib/topics.ts'

/** What the rest of the main process asks of a chat's agent. `id` is always the chat's. */
export type WorkspaceActorEvent<Message = unknown, Model = unknown> =
  /** `saved`: it is in the session's log already. `interrupt`: the step under way makes room for it. */
  | { type: 'addMessage'; id: string; sessionId: string; message: Message; model: Model; saved: boolean; interrupt?: boolean }
  | { type: 'createSession'; id: string; sessionId: string; message: Message; model: Model }
  /** Answers the session as it is stored. With `ifIdle` a session that has a live run is left to it. */
  | { type: 'runSession'; id: string; sessionId: string; model: Model; ifIdle?: boolean }
  /** `reason`: the chat stops its task. */
  | { type: 'stopSessions'; id: string; sessionId?: string; notice: StopNotice; reason?: 'chat' }
  | { type: 'registerBrowserTarget'; targetId: string }
  | { type: 'prepareToTrashChat'; id: string }
  | { type: 'removeChatBeingTrashed'; id: string }

/** A live run of one chat session. Its tags say what readers ask: is it alive, is it at work. */
type SessionActorView = { sessionId: string; active: boolean; working: boolean; tags: string[] }

/** The root actor of an open workspace, as other rooms see it. */
export type WorkspaceActorRef = {
  send(event: WorkspaceActorEvent): void
  /** The live sessions of a chat, its own and its tasks'. */
  sessionsOf(chatId: string): SessionActorView[]
  /** Chats with a live session. */
  liveChatIds(): string[]
  isBeingTrashed(chatId: string): boolean
}

/** Whether a turn is at work in the chat, its tasks included, or in one session of it. */
export function isWorking(workspaceRef: Pick<WorkspaceActorRef, 'sessionsOf'>, chatId: string, sessionId?: string): boolean {
  return workspaceRef.sessionsOf(chatId).some((session) => session.working && (!sessionId || session.sessionId === sessionId))
}
