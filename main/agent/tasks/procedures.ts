import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { liveTasks, liveUsage } from './live-tasks.ts'

const ofChat = z.object({ id: ChatIdSchema })

/** What windows can follow of a chat's tasks, below `workspace.chats.live`. */
export const tasksOfChats = {
  /** The chat's tasks, the most recently active first. Empty for a chat that is gone. */
  childTasks: procedure.input(ofChat).handler(({ input: { id }, signal }) => liveTasks(id, signal)),
  usageSummary: procedure
    .input(ofChat.extend({ sessionId: StoreId.SessionSchema.optional() }))
    .handler(({ input: { id, sessionId }, signal }) => liveUsage({ chatId: id, ...(sessionId && { sessionId }) }, signal)),
}
