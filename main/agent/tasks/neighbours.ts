import { joint } from '@tesselwick/shared/joint.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { ContextPartMaker } from '../contracts.ts'

// What chats and their tasks use of the room that drives browser tabs.

export type TaskTab = { id: string; /** As the chat writes addresses. */ url?: string }
type TaskBrowser = {
  /** The tabs that the session acted in and that are still open, the latest first. */
  openTabsOf: (of: OfSession) => Promise<TaskTab[]>
  /** Ends what the session's browser commands left behind; its tabs stay. */
  endCommandsOf: (of: OfSession) => Promise<unknown>
  createBrowserStatusPart?: ContextPartMaker
  /** What the person had on screen, with the task at work in each tab of it. */
  withTabHolders?: (chatId: ChatId, viewing: ViewContext) => Promise<ViewContext>
}
export const taskBrowser = joint<TaskBrowser>('taskBrowser')
