import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ChatChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'

/** A chat as the list shows it; times in milliseconds. */
export type ChatRow = {
  id: ChatId
  /** Nothing was ever written in it. */
  isBlank?: true
  title: string
  titled: boolean
  archived: boolean
  starred: boolean
  project?: string
  createdAt: number
  updatedAt: number
}
export type Project = { id: string; name: string; retired?: boolean }

/** What the agent's chat commands do to chats. Each change answers whether it was done. */
export type ChatOperations = {
  listChats: () => Promise<ChatRow[]>
  chatById: (id: ChatId) => Promise<ChatRow | undefined>
  /** The title on the chat's record. */
  chatRecordTitle: (id: ChatId) => Promise<string | undefined>
  listProjects: () => Promise<Project[]>
  /** Archives the chat with its tabs. */
  archiveChatAndTabs: (id: ChatId) => Promise<boolean>
  unarchiveChat: (id: ChatId) => Promise<boolean>
  renameChat: (id: ChatId, title: string) => Promise<boolean>
  setChatStarred: (id: ChatId, starred: boolean) => Promise<boolean>
  /** `byUser`: it counts as filed by the person, and gets the folders under the project too. */
  setChatProject: (id: ChatId, project: string | null, options?: { byUser?: boolean }) => Promise<boolean>
  isFiledByUser: (id: ChatId) => Promise<boolean>
  /** Notes the change with the running turn, whose note offers to take it back. */
  recordChatChange: (change: ChatChange) => void | Promise<void>
}
