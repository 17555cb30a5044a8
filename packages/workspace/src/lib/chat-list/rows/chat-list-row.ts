import type { ChatId } from '../../ids/folder-name.ts'
import type { SessionId } from '../../ids/store-id.ts'

// What the chat list shows, and how it travels. Times are in milliseconds; what there is nothing to say of is absent.

/** Only one that is `working` shows what it is doing; `waiting` waits on the person. */
export type ChatStatus = 'working' | 'waiting' | 'limited' | 'failed' | 'stopped' | 'idle'

/** The newest thing to read of a chat: the step it is on, the question it waits with, or its last reply. */
export type LatestLine = { at: number; kind: 'step' | 'question' | 'reply'; text: string }

export type ChatListRow = {
  id: ChatId
  /** The chat's own session. */
  sessionId: SessionId
  title: string
  /** Whether it has a name, be it the app's or the person's. */
  titled: boolean
  titleByApp: boolean
  /** Nothing was written in it: it was made for a first message that a crash or a failure held up. No list shows it. */
  isBlank?: true
  archived: boolean
  starred: boolean
  unread: boolean
  /** The person marked it unread, rather than something new in it. */
  unreadByUser: boolean
  project?: string
  createdAt: number
  updatedAt: number
  lastUserMessageAt: number
  lastReplyAt?: number
  /** The beginning of what was first asked, and the first line of what was asked last. */
  firstAsk: string
  lastAsk?: string
  latest?: LatestLine
  /** The last reply, while `latest` says something else. */
  lastReply?: string
  status: ChatStatus
  /** Whether the chat or any of its tasks is at work. */
  working: boolean
  ownWorking: boolean
  ownStep?: string
  /** The newest activity first. */
  runningTasks: { id: SessionId; title: string; step?: string }[]
  /** What the chat worked with and was given, the newest last; what it was given comes behind. */
  holds: { apps: string[]; files: string[]; sites: string[] }
}

/** One state of the list: `epoch` names one run of it in the main process, `rev` the last change taken in. */
export type ChatListPosition = { epoch: string; rev: number }
export type HeldChatList = ChatListPosition & {
  rows: readonly ChatListRow[]
  /** More chats are on their way: a long list comes in parts, the newest chats first. */
  hasMore?: true
}

type ChatListSnapshot = HeldChatList & { kind: 'snapshot' }
export type ChatListChange = ChatListPosition & {
  kind: 'change'
  /** The `rev` that it goes on from. */
  from: number
  removed: ChatId[]
  upserts: ChatListRow[]
  hasMore?: true
}
export type ChatListEvent = ChatListSnapshot | ChatListChange
