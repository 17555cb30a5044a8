import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BashOutput } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { listBackgroundProcesses } from '../../shell/processes/background/registry.ts'
import { listChatBackgroundProcesses } from '../../shell/processes/background/session-processes.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { lastCutOf } from './told.ts'

/** `listedIn`: the message whose note listed it last. Of others only the call tells that started them. */
type ToldProcess = { id: string; command: string; listedIn?: MessageId }

/** What runs as far as the session itself was told; a task's history also tells of its chat's processes. */
function lastToldProcesses(messages: readonly SessionMessage[], sessionId: SessionId): ToldProcess[] {
  const told = new Map<string, ToldProcess>()
  for (const part of messages.flatMap(({ parts }) => parts)) {
    // What the chat started that this one was copied from runs on there.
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

/** The programs that the agent left running. After a restart of the app none is left, and it hears of that too. */
export const createBackgroundProcessesPart: ContextPartMaker = async ({ chatId, createdAt, history, sessionId }) => {
  const told = lastToldProcesses(history, sessionId)
  const cut = await lastCutOf({ chatId, sessionId })
  const running = listBackgroundProcesses(sessionId)
    .filter(({ status }) => status === 'running')
    .map(({ command, id, startedAt }) => ({ command, id, runningForMs: Math.max(0, createdAt.getTime() - startedAt) }))
  // One that the chat handed to a task runs on there, and nobody knows yet whether one in between has ended. Of the others the agent
  // heard as they ended, or is about to, unless the person stopped them or its turn.
  const known = listChatBackgroundProcesses(chatId).filter(
    ({ isKeptBack, status, stoppedBy }) =>
      status === 'running' || status === 'termination-uncertain' || (!isKeptBack && stoppedBy !== 'user'),
  )
  const ended = told.filter(({ id }) => !known.some((each) => each.id === id)).map(({ command, id }) => ({ command, id }))
  const listed = new Set(told.flatMap(({ id, listedIn }) => (listedIn && (!cut || listedIn > cut) ? id : [])))
  const isNews = ended.length > 0 || running.some(({ id }) => !listed.has(id))
  return isNews ? [{ type: 'data-backgroundProcesses', data: { ended, running } }] : []
}
