import type { OfSession } from '../base/turns/turn-hook.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import type { ShellCommandResult } from '../shell/contracts.ts'
import type { ChatTabs } from './chat-tabs/contracts.ts'

// What the `agent-browser` command needs from other rooms.

export type CommandServices = {
  browser: () => Pick<BrowserViewManager, 'getTargetUrl' | 'hasNoWindow'>
  tabs: Pick<ChatTabs, 'announceTabs' | 'closeTab' | 'getChatState' | 'lastActOf' | 'tabsActedInBy' | 'whyNotClose'>
  /**
   * The WebSocket address at which the program reaches this chat's tabs, each by its `programTabId`. Its secret works for this chat and
   * session only.
   */
  bridgeAddress: (of: OfSession) => Promise<string> | string
  /** The subcommands that the app answers by itself. They get the words that follow. */
  own: {
    adblock: (of: OfSession, mode: string | undefined) => Promise<ShellCommandResult> | ShellCommandResult
    skills: (words: string[]) => Promise<ShellCommandResult> | ShellCommandResult
  }
  notes?: PageNotes
}

/** Runs the program on the session's tabs for the app, without any of the agent's words. */
export type RunOnTabs = (args: string[], signal?: AbortSignal) => Promise<ProgramResult>

/** `exitCode` is absent if a signal ended the program. */
export type ProgramResult = { exitCode?: number; stdout: string; stderr: string }

/** What a page announced before an invocation. Only the code that made it knows its shape. */
type EarlierReading = unknown

/** Reads a page after an invocation that may have changed it. Undefined if that failed. */
export type ReadPage = (asked: {
  signal: AbortSignal
  snapshot: boolean
  messages?: { before?: EarlierReading; settleMs: number; since: number }
}) => Promise<PageReading | undefined>

export type PageReading = { snapshot: string; said?: string; showing?: string; title?: string; url?: string }

/** Collects the browser commands of a `bash` call, to report on them when the call ends. */
export type CallFollowUp = {
  note: (done: {
    args: string[]
    /** The program's message about a dialog. The page is blocked until the dialog is answered. */
    asks?: string
    before?: EarlierReading
    exitCode: number
    read: ReadPage
    /** The path on this computer of a picture that the command saved. */
    screenshot?: string
    startedAt: number
  }) => void
  noteFailure: (args: string[], line: string) => void
  noteOwnSnapshot: (args: string[], stdout: string) => void
}

/** What the agent is told about a page in addition to the program's own output. */
export type PageNotes = {
  /** The one that belongs to the current `bash` call. */
  followUp: () => CallFollowUp | undefined
  /** Call before an invocation that may change the page. */
  readBefore: (args: string[], of: OfSession) => Promise<EarlierReading>
  /** The arguments for a run that reads a page's live regions, and the parser for its output. */
  liveRegionsArgs: (settleMs: number) => string[]
  liveRegionText: (stdout: string, asked: { before?: EarlierReading; since: number }) => { said?: string; showing?: string }
  activeTab: (tabListJson: string) => { title?: string; url?: string }
  /** What the session's pages did by themselves since the last call. */
  takePageNews: (of: OfSession) => string[]
  /** The lines added to the end of a result. `screenshot` is a picture that the program saved. */
  endOf: (of: OfSession, done: { screenshot?: string }) => Promise<string> | string
}
