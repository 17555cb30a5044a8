import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { closeAsksOf, openAsksOf } from '../../../agent-tools/asks/open-asks.ts'
import { isWorking } from '../../../base/turns/workspace-actor-ref.ts'
import type { CallContext } from '../../../shell/contracts.ts'
import { normalizeId } from '../../../shell/commands/job-control/job-ids.ts'
import { describeLeftRunning, leftRunning, stopRunningProcesses } from '../../../shell/processes/background/session-processes.ts'
import { abortedOrAfter } from '../../session/abortable.ts'
import type { Task } from '../child-tasks.ts'
import { namesATask, requireChild } from '../find-task.ts'
import { noteTaskStoppedOnCard } from '../reports/chat-wake.ts'
import { runningWorkspace } from '../../session/running-workspace.ts'

// `tesselwick task stop` ends everything that a task is doing. Without further words it ends only the turn, because the person may still
// use a server that the task started.

const STOP_CONFIRM_MS = 5000
/** Time kept back for the answer, before the shell call continues without its command. */
const WAIT_MARGIN_MS = 500
const IDLE_POLL_MS = 20

type Context = Pick<CallContext, 'chatId' | 'remainingYieldMs' | 'signal'>

/** Stops the named tasks, or one process of a task. If any name is unknown, stops nothing. */
export async function runStop(words: readonly string[], all: boolean, context: Context): Promise<string> {
  const [first = '', ...rest] = words
  const processId = rest.length === 1 && !namesATask(rest[0]) ? rest[0] : undefined
  if (processId !== undefined && all) throw new Error('stop: a process id or --all, not both. --all already stops every process.')
  const task = await requireChild(first, context)
  if (processId !== undefined) return stopBackground(task, processId)
  const tasks = [task]
  for (const word of rest) {
    const named = await requireChild(word, context)
    if (!tasks.some(({ id }) => id === named.id)) tasks.push(named)
  }
  let said = ''
  for (const each of tasks) said += await stopOne(each, all, context)
  return said
}

async function stopOne(task: Task, all: boolean, context: Context): Promise<string> {
  const { chatId, handle, id } = task
  const turn = isWorking(runningWorkspace(), chatId, id)
    ? await stopTurn(task, context)
    : (await openAsksOf(chatId, id)).length
      ? await stopWaiting(task)
      : `${handle} is not running.\n`
  if (all) return turn + (await stopBackground(task))
  const left = described(id)
  if (!left) return turn
  return `${turn}It left running in the background: ${left}. \`tesselwick task stop ${handle} <bg id>\` stops one, \`tesselwick task stop ${handle} --all\` every one.\n`
}

const described = (sessionId: SessionId) => leftRunning(sessionId).map(describeLeftRunning).join(', ')

async function stopTurn({ chatId, handle, id }: Task, { remainingYieldMs, signal }: Context): Promise<string> {
  const workspaceRef = runningWorkspace()
  workspaceRef.send({ type: 'stopSessions', id: chatId, notice: { by: 'agent', wakesChat: false }, reason: 'chat', sessionId: id })
  await closeAsksOf(chatId, id)
  const until = performance.now() + Math.max(0, Math.min(STOP_CONFIRM_MS, remainingYieldMs() - WAIT_MARGIN_MS))
  while (isWorking(workspaceRef, chatId, id) && performance.now() < until && !signal?.aborted) await abortedOrAfter(signal, IDLE_POLL_MS)
  return isWorking(workspaceRef, chatId, id)
    ? `Told ${handle} to stop, and it is still ending; \`tesselwick task list\` will say when it has.\n`
    : `Stopped ${handle}. Its turn ended where it was; \`tesselwick task send\` gives it the next thing to do.\n`
}

async function stopWaiting({ chatId, handle, id: sessionId }: Task): Promise<string> {
  await closeAsksOf(chatId, sessionId)
  await noteTaskStoppedOnCard({ by: 'agent', chatId, sessionId })
  return `Stopped ${handle}, which was waiting on the person's answer to a card; an answer no longer wakes it. \`tesselwick task send\` gives it the next thing to do.\n`
}

/** Ends a task's background processes, or one of them, without a turn of its model. */
async function stopBackground({ handle, id: sessionId }: Task, named?: string): Promise<string> {
  const running = leftRunning(sessionId)
  if (!running.length) return `${handle} has nothing running in the background.\n`
  const id = named === undefined ? undefined : (normalizeId(named.trim()) ?? named)
  if (id !== undefined && !running.some((process) => process.id === id))
    throw new Error(`no ${named} running in ${handle}. In the background: ${described(sessionId)}.`)
  const stops = await stopRunningProcesses({ by: 'conversation', sessionId, ...(id !== undefined && { id }) })
  const lines = stops.map(({ killed, process }) => {
    const what = describeLeftRunning({ id: process.id, command: process.command, runningForMs: process.durationMs })
    if (!killed?.stoppedByThisCall) return `${process.id} had already ended.`
    return killed.terminationConfirmed
      ? `Stopped ${what}.`
      : `Told ${what} to stop, but could not confirm it did; \`tesselwick task list\` will say.`
  })
  return `${lines.join('\n')}\n`
}
