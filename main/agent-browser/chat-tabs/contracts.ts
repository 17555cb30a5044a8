import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId, TabId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { NewWindow } from '../../guests/new-windows.ts'
import type { ListedTab, WindowTabAction, WindowTabAnswer } from '../../../src/shared/browser/chat-tabs.ts'

// What other rooms of the agents' browser use of a chat's page tabs, implemented by `createChatTabs`. A page tab's id is also the id of its
// browser target, so the two are interchangeable.

/** A session's last command in a tab; `at` in milliseconds. */
export type Act = OfSession & { at: number }

/** What happened in a tab since the session's own last command there. */
export type TabNews = {
  targetId: string
  /** One act for each other session, newest first. */
  agents: Act[]
  /** When the person last gave the page input. */
  personAt?: number
}

/** A popup that a session's page opened and that became a tab of the chat. */
export type OwedPopup = { from: string; tabId: string; url: string }

export type ChatPageTab = ListedTab & { targetId: TabId }

/** A task with a running turn that is working in a tab. */
export type TabHolder = { /** The task's handle. */ id: string; session: SessionId; title: string }

export type OpenedTab = { id: string; openedIn: SessionId; usedByPerson?: true }
export type ClosedTab = { id: string; reason: 'tabCap' | 'turnEnd'; session?: SessionId; title?: string; url: string }
export type ChatState = { openedTabs: OpenedTab[]; closedTabs: ClosedTab[] }

export type ShowRequest = {
  action: WindowTabAction
  /** The chat's id. */
  askedBy: string
  /** The group of tabs, which is also named by the chat's id. */
  group?: string | undefined
  timeoutMs?: number | undefined
}

export type ChatTabs = {
  /** Records a session's command in a tab, along with what others did there since its last one. */
  noteTabCommand(targetId: string, of: OfSession, at?: number): void
  lastActOf(targetId: string, sessionId: SessionId): number | undefined
  /** Newest first. */
  actsIn(targetId: string): Act[]
  /** The tab that it acted in last comes first. */
  tabsActedInBy(sessionId: SessionId): string[]
  /** Returns the session's news, one item per tab, and clears it. */
  takeTabNews(sessionId: SessionId): TabNews[]
  /** Whether the person or another session has acted in the tab since this session did. */
  takenOverFrom(targetId: string, sessionId: SessionId): boolean
  forgetTab(targetId: string): void

  /**
   * Called when a page opens another. Returns whether an agent at work caused it: the tab then counts as opened by the agent, and the agent
   * is told.
   */
  takePopup: (popup: NewWindow) => boolean
  takePopups(sessionId: SessionId): OwedPopup[]
  /** Tells the agent that drives the page something that its program doesn't report. */
  tellDriverOf: (targetId: string, news: string) => void
  /** Returns what the session's pages did by themselves, one sentence each, and clears it. */
  takePageNews(sessionId: SessionId): string[]
  /** Registers a connection's `announce`, which tells the session's program which tabs exist. Returns a function that removes it. */
  registerTabAnnouncer(of: OfSession, announce: () => void): () => void
  /** Tells the session's program, before its next command, which tabs came or went. Without a session, tells all of the chat's. */
  announceTabs(of: Pick<OfSession, 'chatId'> & Partial<OfSession>): void

  /** The window's answer, or undefined if none came in time. */
  askWindow(ask: ShowRequest): Promise<WindowTabAnswer | undefined>
  /** Opens a page tab in the group and returns its id, or undefined if no window opened one. */
  requestWindowTab(ask: Omit<ShowRequest, 'action'> & { show: boolean; url?: string | undefined }): Promise<TabId | undefined>
  /** The chat's page tabs in strip order, or undefined if no window answered. */
  chatPageTabs: (chatId: string) => Promise<ChatPageTab[] | undefined>
  tabHolders(chatId: ChatId): Promise<Map<string, TabHolder>>
  /** The tabs that the person left out of the chat, except those that agents opened. To its agents, they don't exist. */
  withheldTabs(chatId: string): Promise<ReadonlySet<string>>
  /** Call when the person has left a tab out of the chat or taken one along again. */
  noteLeftOut(chatId: ChatId): Promise<void>

  getChatState(chatId: ChatId): Promise<ChatState>
  /** Records a tab that a session opened for its own work. It counts toward the chat's cap and closes with the chat. */
  noteOpenedTab(chatId: ChatId, targetId: string, openedIn: SessionId): Promise<void>
  /** Removes tabs from the record without telling their agents. */
  forgetOpenedTabs(chatId: ChatId, targetIds: ReadonlySet<string>): Promise<void>
  /** Returns the tabs that the app closed by itself and that the session hasn't been told of yet, and clears the list. */
  takeClosedTabs(chatId: ChatId, sessionId: SessionId): Promise<ClosedTab[]>
  /** Tells an agent why it may not close a tab: the person opened it, was left it, or has entered something there. */
  whyNotClose(chatId: ChatId, targetId: string): Promise<string | undefined>
  /** Closes a tab for an agent, through the window. Returns whether a window did it. */
  closeTab(chatId: ChatId, targetId: string): Promise<boolean>
  /** Call after an agent opened a tab. Closes the tabs over the cap, longest hidden first. */
  closeTabsOverCap(chatId: ChatId): Promise<void>
  /** Call when a turn ends. Closes tabs that agents opened, that nobody works in and that the person never used. */
  closeTabsOfTurn(of: OfSession): Promise<void>
  closeChatTabs(chatId: ChatId, how: { trashed: boolean }): Promise<void>
  /** Call on every input of the person in a page; cheap when there is nothing to do. `groupOf` is called only where it matters. */
  notePersonUsedTab(tabId: string, groupOf: (tabId: string) => string | undefined): void

  /** Call when an agent opens the page or sends it a command. */
  noteBrowserAgentActivity(targetId: string): void
  lastBrowserAgentActivity(targetId: string): number | undefined
  /** Whether a session with a running turn acted in this tab last. */
  isWorkedInNow(targetId: string): boolean
  /** Calls the listener on each activity, until the returned function is called. */
  onBrowserAgentActivity(listener: (targetId: string) => void): () => void
}
