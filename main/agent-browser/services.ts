import type { OfSession } from '../base/turns/turn-hook.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import type { ShellCommandResult } from '../shell/contracts.ts'
import type { ChatTabs } from './chat-tabs/contracts.ts'

// What the `agent-browser` command is handed by the rooms around it.

export type CommandServices = {
  browser: () => Pick<BrowserViewManager, 'getTargetUrl' | 'hasNoWindow'>
  tabs: Pick<ChatTabs, 'announceTabs' | 'closeTab' | 'getChatState' | 'lastActOf' | 'tabsActedInBy'>
  /**
   * The WebSocket address at which the program finds this chat's tabs, each by its `programTabId`. Its secret is good for this chat and
   * session alone.
   */
  bridgeAddress: (of: OfSession) => Promise<string> | string
  /** The subcommands that the app answers by itself, with the words after them. */
  own: {
    adblock: (of: OfSession, mode: string | undefined) => Promise<ShellCommandResult> | ShellCommandResult
    skills: (words: string[]) => Promise<ShellCommandResult> | ShellCommandResult
  }
  notes?: PageNotes
}

/** Runs the program on the session's tabs, with none of the agent's words. */
export type RunOnTabs = (args: string[], signal?: AbortSignal) => Promise<ProgramResult>

/** `exitCode` is absent where a signal ended the program. */
export type ProgramResult = { exitCode?: number; stdout: string; stderr: string }

/** What a page said before an invocation; its maker owns the shape. */
type EarlierReading = unknown

/** Reads a page after an invocation that may have changed it; nothing where that failed. */
export type ReadPage = (asked: {
  signal: AbortSignal
  snapshot: boolean
  messages?: { before?: EarlierReading; settleMs: number; since: number }
}) => Promise<PageReading | undefined>

export type PageReading = { snapshot: string; said?: string; showing?: string; title?: string; url?: string }

/** What a `bash` call's end makes of the browser commands in it. */
export type CallFollowUp = {
  note: (done: {
    args: string[]
    /** The program's words on a question of the page, which stands still until it is answered. */
    asks?: string
    before?: EarlierReading
    exitCode: number
    read: ReadPage
    /** A picture that it saved, by its path on this computer. */
    screenshot?: string
    startedAt: number
  }) => void
  noteFailure: (args: string[], line: string) => void
  noteOwnSnapshot: (args: string[], stdout: string) => void
}

/** What the agent is told of a page besides the program's own output. */
export type PageNotes = {
  /** That of the `bash` call in which the code runs. */
  followUp: () => CallFollowUp | undefined
  /** Read before an invocation that may change the page. */
  readBefore: (args: string[], of: OfSession) => Promise<EarlierReading>
  /** The run that reads a page's live regions, and what its output tells. */
  liveRegionsArgs: (settleMs: number) => string[]
  liveRegionText: (stdout: string, asked: { before?: EarlierReading; since: number }) => { said?: string; showing?: string }
  activeTab: (tabListJson: string) => { title?: string; url?: string }
  /** What the session's pages did by themselves since it was told last. */
  takePageNews: (of: OfSession) => string[]
  /** The lines with which a result ends; `screenshot` is a picture that the program saved. */
  endOf: (of: OfSession, done: { screenshot?: string }) => Promise<string> | string
}
