import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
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

/** The programs that the agent left running. After a restart of the app none is left, and it hears of that too. */
export const createBackgroundProcessesPart: ContextPartMaker = ({ chatId, createdAt, history, sessionId }) => {
  const told = lastToldProcesses(history, sessionId)
  const running = listBackgroundProcesses(sessionId)
    .filter(({ status }) => status === 'running')
    .map(({ command, id, startedAt }) => ({ command, id, runningForMs: Math.max(0, createdAt.getTime() - startedAt) }))
  // One that the chat handed to a task runs on there. Nobody knows yet whether one in between has ended.
  const there = new Set(
    listChatBackgroundProcesses(chatId).flatMap(({ id, status }) => (status === 'running' || status === 'termination-uncertain' ? id : [])),
  )
  const ended = told.filter(({ id }) => !there.has(id))
  const isNews = ended.length > 0 || running.some(({ id }) => !told.some((each) => each.id === id))
  return isNews ? [{ type: 'data-backgroundProcesses', data: { ended, running } }] : []
}
