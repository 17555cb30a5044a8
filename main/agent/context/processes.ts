import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BashOutput } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { listBackgroundProcesses } from '../../shell/processes/background/registry.ts'
import { listChatBackgroundProcesses } from '../../shell/processes/background/session-processes.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { partsAfter } from './told.ts'

type ToldProcess = { id: string; command: string }

/** What the session itself was told runs; a task's history also tells of its chat's processes. */
export function lastToldProcesses(messages: readonly SessionMessage[], sessionId: SessionId): ToldProcess[] {
  return partsAfter(messages, ['backgroundProcesses'])
    .filter(({ metadata }) => metadata.sessionId === sessionId)
    .reduce<ToldProcess[]>((told, { data: { ended, running } }) => {
      const gone = new Set([...ended, ...running].map(({ id }) => id))
      return [...told.filter(({ id }) => !gone.has(id)), ...running.map(({ command, id }) => ({ command, id }))]
    }, [])
}

/** The servers that the session was last told of by the calls that started them alone, and not that they ended. */
function startedProcesses(messages: readonly SessionMessage[], sessionId: SessionId): ToldProcess[] {
  const started = new Map<string, ToldProcess>()
  for (const part of messages.flatMap(({ parts }) => parts)) {
    // What the chat started that this one was copied from runs on there.
    if (part.type === 'data-branchedFrom') started.clear()
    if (part.metadata.sessionId !== sessionId) continue
    if (part.type === 'data-jobEvent') for (const { id } of part.data.events) started.delete(id)
    if (part.type === 'data-backgroundProcesses') for (const { id } of [...part.data.ended, ...part.data.running]) started.delete(id)
    if (part.type !== 'tool-bash' || !isToolPart(part)) continue
    const { backgrounded, command, processId: id } = (part.output ?? {}) as Partial<BashOutput>
    if (backgrounded && id !== undefined && command !== undefined) started.set(id, { id, command })
  }
  return Array.from(started.values())
}

/** The programs that the agent left running. After a restart of the app none is left, and it hears of that too. */
export const createBackgroundProcessesPart: ContextPartMaker = ({ chatId, createdAt, history, sessionId }) => {
  const told = lastToldProcesses(history, sessionId)
  const running = listBackgroundProcesses(sessionId)
    .filter(({ status }) => status === 'running')
    .map(({ command, id, startedAt }) => ({ command, id, runningForMs: Math.max(0, createdAt.getTime() - startedAt) }))
  const known = listChatBackgroundProcesses(chatId)
  // One that the chat handed to a task runs on there. Nobody knows yet whether one in between has ended.
  const there = new Set(known.flatMap(({ id, status }) => (status === 'running' || status === 'termination-uncertain' ? id : [])))
  // Of the others the agent heard as they ended, unless the person stopped them.
  const heardOf = new Set(known.flatMap(({ id, stoppedBy }) => (stoppedBy === 'user' ? [] : id)))
  const ended = [
    ...told.filter(({ id }) => !there.has(id)),
    ...startedProcesses(history, sessionId).filter(({ id }) => !there.has(id) && !heardOf.has(id)),
  ]
  const isNews = ended.length > 0 || running.some(({ id }) => !told.some((each) => each.id === id))
  return isNews ? [{ type: 'data-backgroundProcesses', data: { ended, running } }] : []
}
