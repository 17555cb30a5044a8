import type { OfSession } from '../contracts.ts'

// What tasks use of the room that drives browser tabs, which hands it in as the app starts.

export type TaskTab = { id: string; /** As the chat writes addresses. */ url?: string }
export type TaskBrowser = {
  /** The tabs that the session acted in and that are still open, the latest first. */
  openTabsOf: (of: OfSession) => Promise<TaskTab[]>
  /** Ends what the session's browser commands left behind; its tabs stay. */
  endCommandsOf: (of: OfSession) => Promise<unknown>
}

let installed: TaskBrowser | undefined

export function installTaskBrowser(browser: TaskBrowser | undefined): void {
  installed = browser
}

export const taskBrowser = (): TaskBrowser | undefined => installed
