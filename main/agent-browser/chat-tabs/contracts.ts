import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId, TabId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { NewWindow } from '../../guests/new-windows.ts'
import type { ListedTab, WindowTabAction, WindowTabAnswer } from '../../../src/shared/browser/chat-tabs.ts'

// What the other rooms of the agents' browser use of a chat's page tabs. `createChatTabs` fulfils it. A page tab's id is also the id
// of its browser target, so either stands where the other is asked for.

/** A session's last command in a tab; `at` in milliseconds. */
export type Act = OfSession & { at: number }

/** What a session missed in a tab since its own last command there. */
export type TabNews = {
  targetId: string
  /** One act for each other session, the newest first. */
  agents: Act[]
  /** The person's last input there. */
  personAt?: number
}

/** A page that the session drove opened another one, which became a tab of the chat. */
export type OwedPopup = { from: string; tabId: string; url: string }

export type ChatPageTab = ListedTab & { targetId: TabId }

/** A task whose turn runs, at work in a tab. */
export type TabHolder = { /** Its handle. */ id: string; session: SessionId; title: string }

export type OpenedTab = { id: string; openedIn: SessionId; usedByPerson?: true }
export type ClosedTab = { id: string; reason: 'tabCap' | 'turnEnd'; session?: SessionId; title?: string; url: string }
export type ChatState = { openedTabs: OpenedTab[]; closedTabs: ClosedTab[] }

export type WindowAsk = {
  action: WindowTabAction
  /** The chat's id. */
  askedBy: string
  /** The group of tabs that is meant: the chat's id as well. */
  group?: string | undefined
  timeoutMs?: number | undefined
}

export type ChatTabs = {
  /** Records a session's command in a tab, and what others did there since its last one. */
  noteTabCommand(targetId: string, of: OfSession, at?: number): void
  lastActOf(targetId: string, sessionId: SessionId): number | undefined
  /** The newest first. */
  actsIn(targetId: string): Act[]
  /** The tab it acted in last comes first. */
  tabsActedInBy(sessionId: SessionId): string[]
  /** The session's news, one item a tab; it is told once. */
  takeTabNews(sessionId: SessionId): TabNews[]
  /** Whether the person or another session acted in the tab since the session did. */
  takenOverFrom(targetId: string, sessionId: SessionId): boolean
  /** Drops all that is held of a tab that closed. */
  forgetTab(targetId: string): void

  /** Whether an agent at work had a page open another one. It then counts as a tab that the agent opened, and the agent hears of it. */
  takePopup: (popup: NewWindow) => boolean
  takePopups(sessionId: SessionId): OwedPopup[]
  /** Has the agent that drives the page hear what its program does not tell. */
  tellDriverOf: (targetId: string, news: string) => void
  /** What the session's pages did by themselves, one sentence each; told once. */
  takePageNews(sessionId: SessionId): string[]
  /** Has an open connection of the session tell its program which tabs there are whenever it is asked to, until the answered function is called. */
  registerTabAnnouncer(of: OfSession, announce: () => void): () => void
  /** Before its next command, the session's program hears of the tabs that came or went. */
  announceTabs(of: OfSession): void

  /** The window's answer, or nothing where none answered in time. */
  askWindow(ask: WindowAsk): Promise<WindowTabAnswer | undefined>
  /** A new page tab of the group, by its id; nothing where no window opened one. */
  requestWindowTab(ask: Omit<WindowAsk, 'action'> & { show: boolean; url?: string | undefined }): Promise<TabId | undefined>
  /** The chat's page tabs in strip order; nothing where no window answered. */
  chatPageTabs: (chatId: string) => Promise<ChatPageTab[] | undefined>
  tabHolders(chatId: ChatId): Promise<Map<string, TabHolder>>

  getChatState(chatId: ChatId): Promise<ChatState>
  /** Records a tab that a session opened for its work: it counts toward the chat's cap and closes with the chat. */
  noteOpenedTab(chatId: ChatId, targetId: string, openedIn: SessionId): Promise<void>
  /** Strikes tabs off without a note. */
  forgetOpenedTabs(chatId: ChatId, targetIds: ReadonlySet<string>): Promise<void>
  /** What the app closed by itself and the session was not told yet; told once. */
  takeClosedTabs(chatId: ChatId, sessionId: SessionId): Promise<ClosedTab[]>
  /** An agent's own close of a tab, through the window. Answers whether a window did it. */
  closeTab(chatId: ChatId, targetId: string): Promise<boolean>
  /** After an agent opened a tab: closes the longest hidden ones that are over the cap. */
  closeTabsOverCap(chatId: ChatId): Promise<void>
  /** As a turn ended: closes what agents opened, nobody works in and the person never used. */
  closeTabsOfTurn(of: OfSession): Promise<void>
  closeChatTabs(chatId: ChatId, how: { trashed: boolean }): Promise<void>
  /** On every input of the person in a page; cheap when there is nothing to do. `groupOf` is asked only where it matters. */
  notePersonUsedTab(tabId: string, groupOf: (tabId: string) => string | undefined): void

  /** An agent's command reached the page, or opened it. */
  noteBrowserAgentActivity(targetId: string): void
  lastBrowserAgentActivity(targetId: string): number | undefined
  /** Whether a session whose turn runs has this tab as the one it acted in last. */
  isWorkedInNow(targetId: string): boolean
  /** Hears of each activity, until the answered function is called. */
  onBrowserAgentActivity(listener: (targetId: string) => void): () => void
}
