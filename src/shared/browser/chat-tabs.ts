import { z } from 'zod'

// How the main process and a window talk about a chat's tabs, on behalf of its agents. A page tab's id also identifies its page.

/** Paths are spelled as in the chat's shell. A slash at the end means a folder. */
export type TabTarget = { kind: 'page'; url?: string } | { kind: 'path'; path: string }

export type WindowTabAction =
  /** Without `show`, the tab opens in the background. */
  | { action: 'open'; show: boolean; target: TabTarget; keeps?: readonly string[] }
  | { action: 'list' }
  /** If one of the tabs in `keeps` is in front, it stays there. */
  | { action: 'show'; tabId: string; keeps?: readonly string[] }
  /** Replaces the content of the tab. */
  | { action: 'replace'; tabId: string; target: TabTarget }
  /** Reloads the page of a tab that was unloaded while it was hidden. */
  | { action: 'restore'; tabId: string }
  | { action: 'close'; tabId: string }

/** The payload of `window.tab`. */
export type WindowTabRequest = WindowTabAction & {
  /** The id of the chat that asks. */
  id: string
  requestId: string
  /** The chat that the tab belongs to. */
  chatId?: string
  /** The only window that must answer. Without it, all windows receive the request. */
  window?: string
}

export const ListedTabSchema = z.object({
  id: z.string(),
  kind: z.enum(['page', 'screen']),
  title: z.string(),
  url: z.string(),
})
export type ListedTab = z.infer<typeof ListedTabSchema>

/** The payload of `window.tabDone`, which a window sends. */
export const WindowTabAnswerSchema = z.object({
  requestId: z.string(),
  /** The tab that was opened, or that now shows the requested content. */
  tabId: z.string().optional(),
  /** Something else stays in front of what was to be shown. */
  isBehind: z.boolean().optional(),
  /** In the order of the strip. */
  tabs: z.array(ListedTabSchema).optional(),
  /** Why the request failed, in words for the agent. */
  error: z.string().optional(),
})
export type WindowTabAnswer = z.infer<typeof WindowTabAnswerSchema>

/** The payload of `browser.agentActivity`: an agent's command has reached or opened this page. */
export type BrowserAgentActivity = { targetId: string }

/** What a window knows about the agents' work in a tab. */
export type AgentActivityReading = {
  /** Whether an agent is using the tab in a running turn. Missing if the request was only about one session. */
  inUse?: boolean
  /** The time of the last command, in milliseconds. Missing if there was none. */
  lastAt?: number
  /** 0 for the first reading of a stream. Increases by one with each different reading. */
  revision: number
}
