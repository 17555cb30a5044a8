/** Who stopped a turn, and whether the chat that owns a stopped task should hear of it as news. */
export type StopNotice = { by: 'person' | 'agent'; wakesChat: boolean }

/** What the rest of the main process asks of a chat's agent. `id` is always the chat's. */
export type WorkspaceActorEvent<Message = unknown, Model = unknown> =
  | { type: 'addMessage'; id: string; sessionId: string; message: Message; model: Model; saved: boolean; interrupt?: boolean }
  | { type: 'createSession'; id: string; sessionId: string; message: Message; model: Model }
  | { type: 'runSession'; id: string; sessionId: string; model: Model; ifIdle?: boolean }
  | { type: 'stopSessions'; id: string; sessionId?: string; notice: StopNotice; reason?: 'chat' }
  | { type: 'registerBrowserTarget'; targetId: string }
  | { type: 'prepareToTrashChat'; id: string }
  | { type: 'removeChatBeingTrashed'; id: string }

/** A live run of one chat session. Its tags say what readers ask: is it alive, is it at work. */
export type SessionActorView = { sessionId: string; active: boolean; working: boolean; tags: string[] }

/** The root actor of an open workspace, as other rooms see it. */
export type WorkspaceActorRef = {
  send(event: WorkspaceActorEvent): void
  /** The live sessions of a chat, its own and its tasks'. */
  sessionsOf(chatId: string): SessionActorView[]
  /** Chats with a live session. */
  liveChatIds(): string[]
  isBeingTrashed(chatId: string): boolean
}
