import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BashOutput } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { listBackgroundProcesses } from '../../shell/processes/background/registry.ts'
import { listChatBackgroundProcesses } from '../../shell/processes/background/session-processes.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { lastCutOf } from './told.ts'

/** `listedIn` is the message whose note last listed the process. Without it, only the call that started the process mentions it. */
type ToldProcess = { id: string; command: string; listedIn?: MessageId }

/** Returns the processes that the session itself was told are running. A task's history also mentions those of its chat. */
function lastToldProcesses(messages: readonly SessionMessage[], sessionId: SessionId): ToldProcess[] {
  const told = new Map<string, ToldProcess>()
  for (const part of messages.flatMap(({ parts }) => parts)) {
    // Processes of the chat from which this one was copied belong to that chat.
    if (part.type === 'data-branchedFrom') told.clear()
    if (part.metadata.sessionId !== sessionId) continue
    if (part.type === 'data-jobEvent') for (const { id } of part.data.events) told.delete(id)
    if (part.type === 'data-backgroundProcesses') {
      for (const { id } of part.data.ended) told.delete(id)
      for (const { command, id } of part.data.running) told.set(id, { id, command, listedIn: part.metadata.messageId })
    }
    if (part.type !== 'tool-bash' || !isToolPart(part)) continue
    const { backgrounded, command, processId: id } = (part.output ?? {}) as Partial<BashOutput>
    if (backgrounded && id !== undefined && command !== undefined) told.set(id, { id, command })
  }
  return Array.from(told.values())
}

/** Lists the programs that the agent left running. None survives a restart of the app, and the agent is told of that too. */
export const createBackgroundProcessesPart: ContextPartMaker = async ({ chatId, createdAt, history, sessionId }) => {
  const told = lastToldProcesses(history, sessionId)
  const cut = await lastCutOf({ chatId, sessionId })
  const running = listBackgroundProcesses(sessionId)
    .filter(({ status }) => status === 'running')
    .map(({ command, id, startedAt }) => ({ command, id, runningForMs: Math.max(0, createdAt.getTime() - startedAt) }))
  // A process that the chat handed to a task still runs, and one in an uncertain state may. The agent was or will be told of the others
  // when they end, unless the person stopped them or their turn.
  const known = listChatBackgroundProcesses(chatId).filter(
    ({ isKeptBack, status, stoppedBy }) =>
      status === 'running' || status === 'termination-uncertain' || (!isKeptBack && stoppedBy !== 'user'),
  )
  const ended = told.filter(({ id }) => !known.some((each) => each.id === id)).map(({ command, id }) => ({ command, id }))
  const listed = new Set(told.flatMap(({ id, listedIn }) => (listedIn && (!cut || listedIn > cut) ? id : [])))
  const isNews = ended.length > 0 || running.some(({ id }) => !listed.has(id))
  return isNews ? [{ type: 'data-backgroundProcesses', data: { ended, running } }] : []
}
