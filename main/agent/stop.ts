import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { markChatStopped } from '@tesselwick/workspace/lib/chats/marks.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { closeAsksOf, openAsksOf, openQuestions } from '../agent-tools/asks/open-asks.ts'
import { captureFor } from '../base/capture-exception.ts'
import type { WorkspaceActorRef } from '../base/turns/workspace-actor-ref.ts'
import { stopRunningProcesses } from '../shell/processes/background/session-processes.ts'
import { forgetHeldUpTurn } from './held-up/held-up-turns.ts'
import { stopSends } from './send.ts'
import { listChildTasks } from './tasks/child-tasks.ts'
import { noteTaskStoppedOnCard } from './tasks/reports/chat-wake.ts'
import { writeWakesOf } from './wakes/enqueue-wake.ts'

const capture = captureFor('stop')

/**
 * Stops a chat's agent with its tasks, or one of its sessions, because the person asked for it. Also closes the cards on which they wait,
 * and holds for messages that were already sent but haven't reached the agent. But if the person has sent a message since the work began,
 * only that work stops, and the message is answered.
 * The agent stops in any case; other failures are thrown afterwards.
 */
export async function stopAgents(
  { id: chatId, sessionId }: { id: ChatId; sessionId?: SessionId },
  workspaceRef: WorkspaceActorRef,
): Promise<void> {
  const pressed = new Date()
  const own = sessionOfChat(chatId)
  const sessions = workspaceRef.sessionsOf(chatId)
  const meant = sessionId ?? own
  const isBusy = sessions.some((session) => session.sessionId === meant && session.working && !session.tags.includes('stopping'))
  stopSends({ id: chatId, isBusy, ...(sessionId && { sessionId }) })
  const goesOn = meant !== undefined && workspaceRef.turnToWaitingMessage(chatId, meant)
  const reachesChat = own !== undefined && (!sessionId || sessionId === own)
  if (reachesChat) forgetHeldUpTurn(chatId)
  const atWork = new Set(sessions.flatMap((session) => (session.working ? [session.sessionId] : [])))
  const stopsChat = reachesChat && !goesOn
  const failures: unknown[] = []
  const tried = async <Answer>(work: () => Promise<Answer>, otherwise: Answer) => {
    try {
      return await work()
    } catch (error) {
      failures.push(error)
      return otherwise
    }
  }

  // Read before the stop closes the cards. If they can't be read, the agent must still stop.
  const reading = Promise.all([
    tried(async () => reachesChat && (await openQuestions(chatId)).length > 0, false),
    tried(() => tasksWaitingOnCards(chatId, { atWork, own, sessionId }), []),
  ])
  if (sessionId && sessionId !== own) stopRunningProcesses({ by: 'user', sessionId }).catch((error: unknown) => capture(error))
  const stopped = goesOn ? sessions.filter((session) => !sessionId && session.sessionId !== meant) : [{ sessionId }]
  for (const { sessionId: one } of stopped) {
    workspaceRef.send({ type: 'stopSessions', id: chatId, notice: { by: 'person', wakesChat: true }, ...(one && { sessionId: one }) })
  }

  const [closesQuestions, waiting] = await reading
  await Promise.all([
    tried(() => closeAsksOf(chatId, sessionId), undefined),
    stopsChat && writeWakesOf(chatId),
    stopsChat && (atWork.has(own) || closesQuestions) && tried(() => markChatStopped(chatId, pressed), false),
  ])
  for (const task of waiting) {
    const noted = noteTaskStoppedOnCard({ by: 'person', chatId, sessionId: task })
    noted.catch((error: unknown) => capture(error))
  }
  if (failures.length) throw failures[0]
}

type Reached = { atWork: ReadonlySet<string>; own: SessionId | undefined; sessionId: SessionId | undefined }

/** Returns the tasks affected by the stop that have finished their turn and wait for the person. */
async function tasksWaitingOnCards(chatId: ChatId, { atWork, own, sessionId }: Reached): Promise<SessionId[]> {
  if (sessionId && sessionId === own) return []
  const tasks = sessionId ? [sessionId] : (await listChildTasks(chatId)).map(({ id }) => id)
  const resting = tasks.filter((task) => !atWork.has(task))
  const open = await Promise.all(resting.map((task) => openAsksOf(chatId, task)))
  return resting.filter((_, index) => open[index].length > 0)
}
