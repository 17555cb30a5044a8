import { joint } from '@tesselwick/shared/joint.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { ContextPartMaker } from '../contracts.ts'

// What chats and their tasks need from the room that controls browser tabs.

export type TaskTab = { id: string; /** Formatted like addresses in the chat. */ url?: string }
type TaskBrowser = {
  /** Returns the open tabs in which the session acted, the latest first. */
  openTabsOf: (of: OfSession) => Promise<TaskTab[]>
  /** Cleans up after the session's browser commands. Its tabs stay open. */
  endCommandsOf: (of: OfSession) => Promise<unknown>
  createBrowserStatusPart?: ContextPartMaker
  /** Adds to what the person had on screen which task works in each tab. */
  withTabHolders?: (chatId: ChatId, viewing: ViewContext) => Promise<ViewContext>
}
export const taskBrowser = joint<TaskBrowser>('taskBrowser')
