import type { ChatStatus } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ChatChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'

/** A chat as the chat list shows it. Times are in milliseconds. */
export type ChatRow = {
  id: ChatId
  /** Whether nothing was ever written in the chat. */
  isBlank?: true
  title: string
  titled: boolean
  archived: boolean
  starred: boolean
  project?: string
  createdAt: number
  updatedAt: number
  /** "waiting" means for the person. */
  status: ChatStatus
  working: boolean
}
export type Project = { id: string; name: string; retired?: boolean }

/** What the agent's chat commands need from the workspace's chats. Each change returns whether it was made. */
export type ChatOperations = {
  listChats: () => Promise<ChatRow[]>
  chatById: (id: ChatId) => Promise<ChatRow | undefined>
  chatRecordTitle: (id: ChatId) => Promise<string | undefined>
  listProjects: () => Promise<Project[]>
  /** Archives the chat together with its tabs. */
  archiveChatAndTabs: (id: ChatId) => Promise<boolean>
  unarchiveChat: (id: ChatId) => Promise<boolean>
  renameChat: (id: ChatId, title: string) => Promise<boolean>
  setChatStarred: (id: ChatId, starred: boolean) => Promise<boolean>
  /** With `byUser`, the chat counts as filed by the person, and also gets access to the folders of the project. */
  setChatProject: (id: ChatId, project: string | null, options?: { byUser?: boolean }) => Promise<boolean>
  isFiledByUser: (id: ChatId) => Promise<boolean>
  /** Whether the person still has to answer something in the chat, be it only once the running turn has ended. */
  hasOpenAsks: (id: ChatId) => Promise<boolean>
  /** Whether the person wrote something for the chat that they haven't sent. */
  hasUnsentWords: (id: ChatId) => boolean
  /** Whether the person has the chat in front of them, in any window. */
  isUpInWindow: (id: ChatId) => boolean
  /** Records the change for the running turn, whose note offers to undo it. */
  recordChatChange: (change: ChatChange) => void | Promise<void>
}
