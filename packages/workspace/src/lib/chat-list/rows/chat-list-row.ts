import type { ChatId } from '../../ids/folder-name.ts'
import type { SessionId } from '../../ids/store-id.ts'

// The rows of the chat list, and the form in which they are sent to windows. Times are in milliseconds. Fields without a value are left
// out.

/**
 * `waiting`: the chat waits for the person. `cut-off`: the app ended while the chat was at work. Rows show the current step only while
 * `working`.
 */
export type ChatStatus = 'working' | 'waiting' | 'limited' | 'failed' | 'stopped' | 'cut-off' | 'idle'

/** The newest line to show for a chat: its current step, the question it is waiting with, why its last turn failed, or its last reply. */
export type LatestLine = { at: number; kind: 'step' | 'question' | 'failure' | 'reply'; text: string }

/** `grewAt` is when that computer last added to the chat. */
export type Elsewhere = { computer: string; grewAt: number }
/** How long an agent elsewhere may add nothing, such as during a long call, before it counts as interrupted. */
export const AT_WORK_FOR_MS = 15 * 60_000

export type ChatListRow = {
  id: ChatId
  /** The chat's own session. */
  sessionId: SessionId
  title: string
  /** Whether the chat has a title, given by the app or by the person. */
  titled: boolean
  titleByApp: boolean
  /** Nothing was ever written in the chat: it was made for a first message that a crash or an error prevented. No list shows it. */
  isBlank?: true
  archived: boolean
  starred: boolean
  unread: boolean
  /** The person marked the chat unread. Otherwise something new in it did. */
  unreadByUser: boolean
  project?: string
  /** The deleted project that the chat was in, until it is filed elsewhere. */
  formerProject?: string
  createdAt: number
  updatedAt: number
  lastUserMessageAt: number
  lastReplyAt?: number
  /** The beginning of the person's first message. `lastAsk` is the first line of their last one. */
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
  /** The computer whose agent is in the chat's last turn, or was when it stopped. Missing if the turn has ended or is this computer's. */
  elsewhere?: Elsewhere
  /** Sorted by their latest activity, newest first. */
  runningTasks: { id: SessionId; title: string; step?: string }[]
  /** What the chat worked with, the newest last, followed by what it was given. */
  holds: { apps: string[]; files: string[]; sites: string[] }
}

/** One state of the list. `epoch` identifies a reading in the main process, and `rev` the latest change that the state includes. */
export type ChatListPosition = { epoch: string; rev: number }
export type HeldChatList = ChatListPosition & {
  rows: readonly ChatListRow[]
  /** More chats will follow: a long list arrives in parts, the newest chats first. */
  hasMore?: true
}

type ChatListSnapshot = HeldChatList & { kind: 'snapshot' }
export type ChatListChange = ChatListPosition & {
  kind: 'change'
  /** The `rev` to which this change applies. */
  from: number
  removed: ChatId[]
  upserts: ChatListRow[]
  hasMore?: true
}
export type ChatListEvent = ChatListSnapshot | ChatListChange
