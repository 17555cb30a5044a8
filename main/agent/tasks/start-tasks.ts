import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { markChatUnread } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { takeRoleRefusals } from '../../agent-tools/capabilities/availability.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { abortedOrAfter } from '../session/abortable.ts'
import type { RunFollower } from '../session/start-run.ts'
import { writeWaitingWakes } from '../wakes/enqueue-wake.ts'
import { taskBrowser } from './services.ts'
import { endsHandled, startChatWake } from './reports/chat-wake.ts'
import { noteTasksInterruptedByQuit } from './reports/interrupted.ts'

/** The longest that a quit waits for reports on tasks that had ended, and then again for the other tasks to end. */
const QUIT_WAIT_MS = 1000

/** Lets chats have tasks while the workspace is open. */
export const startTasks: RunFollower = ({ workspaceRef }) => startChatWake(workspaceRef)

/** Cleans up what a chat's tasks left outside its records when the chat is deleted. Its sessions have already been stopped. */
export async function endTasksOf({ chatId, sessions }: { chatId: ChatId; sessions: readonly SessionId[] }): Promise<void> {
  // A report that is still on its way would write into the chat.
  await withinTimeout(endsHandled(), QUIT_WAIT_MS)
  for (const sessionId of sessions) takeRoleRefusals(sessionId)
  const browser = taskBrowser()
  if (browser) await Promise.all(sessions.map((sessionId) => browser.endCommandsOf({ chatId, sessionId })))
}

/**
 * Stops every session in a turn because the app quits, and leaves each chat notes on its tasks: first those that had ended by themselves,
 * then those that this interrupted. None of these notes starts a turn. The chats stay unread until the person opens them.
 */
export async function interruptTasksForQuit(workspaceRef: WorkspaceActorRef): Promise<void> {
  const inTurn = workspaceRef.liveChatIds().flatMap((id) =>
    workspaceRef.sessionsOf(id).flatMap(({ sessionId, working }): OfSession[] => {
      return working ? [{ chatId: id as ChatId, sessionId: sessionId as SessionId }] : []
    }),
  )
  for (const { chatId, sessionId } of inTurn)
    workspaceRef.send({ type: 'stopSessions', id: chatId, notice: { by: 'app', wakesChat: false }, sessionId })
  await withinTimeout(endsHandled(), QUIT_WAIT_MS)
  await writeWaitingWakes()
  await withinTimeout(ended(workspaceRef, inTurn), QUIT_WAIT_MS)
  await noteTasksInterruptedByQuit(inTurn)
  await Promise.all(Array.from(new Set(inTurn.map(({ chatId }) => chatId)), (chatId) => markChatUnread(chatId)))
}

const ENDED_POLL_MS = 20

async function ended(workspaceRef: WorkspaceActorRef, sessions: readonly OfSession[]) {
  const isActive = ({ chatId, sessionId }: OfSession) =>
    workspaceRef.sessionsOf(chatId).some((live) => live.sessionId === sessionId && live.active)
  while (sessions.some(isActive)) await abortedOrAfter(undefined, ENDED_POLL_MS)
}
