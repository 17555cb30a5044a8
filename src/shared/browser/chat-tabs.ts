import { z } from 'zod'

// How the main process and a window speak of a chat's tabs, on behalf of its agents. A page tab's id also names its page.

/** A path is as the chat's shell spells it; one that ends in a slash is a folder's. */
export type TabTarget = { kind: 'page'; url?: string } | { kind: 'path'; path: string }

export type WindowTabAction =
  /** Without `show` the tab joins the chat's tabs behind whatever is up. */
  | { action: 'open'; show: boolean; target: TabTarget }
  | { action: 'list' }
  | { action: 'show'; tabId: string }
  /** Another thing in the tab's place. */
  | { action: 'replace'; tabId: string; target: TabTarget }
  /** Brings back the page of a tab that was unloaded out of sight. */
  | { action: 'restore'; tabId: string }
  | { action: 'close'; tabId: string }

/** The payload of `window.tab`. */
export type WindowTabAsk = WindowTabAction & {
  /** Who asks: the chat's id. */
  id: string
  requestId: string
  /** The chat that the tab belongs to. */
  chatId?: string
  /** The one window that is to answer; where none is named, every window reads the ask. */
  window?: string
}

export const ListedTabSchema = z.object({
  id: z.string(),
  kind: z.enum(['page', 'screen']),
  title: z.string(),
  url: z.string(),
})
export type ListedTab = z.infer<typeof ListedTabSchema>

/** The payload of `window.tabDone`, as a window gives it. */
export const WindowTabAnswerSchema = z.object({
  requestId: z.string(),
  /** The tab that was opened or now shows what was asked for. */
  tabId: z.string().optional(),
  /** In strip order. */
  tabs: z.array(ListedTabSchema).optional(),
  /** Why it failed, worded for the agent. */
  error: z.string().optional(),
})
export type WindowTabAnswer = z.infer<typeof WindowTabAnswerSchema>

/** The payload of `browser.agentActivity`: an agent's command reached this page, or opened it. */
export type BrowserAgentActivity = { targetId: string }

/** What a window reads of the agents' work in one tab. */
export type AgentActivityReading = {
  /** Whether an agent whose turn runs works in it; absent where one session alone was asked about. */
  inUse?: boolean
  /** When the last command came, in milliseconds; absent when there was none. */
  lastAt?: number
  /** 0 for the first reading of a stream, and one more for each that differs from the one before. */
  revision: number
}
