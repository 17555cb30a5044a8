import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newMessageIn, newSessionIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isFinishedReply } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { normalizeId } from '../../shell/commands/job-control/job-ids.ts'
import { listBackgroundProcesses } from '../../shell/processes/background/registry.ts'
import { isLeftProgramsCall } from '../../shell/processes/left/turn-of-call.ts'
import { saveNote } from '../../base/turns/session-notes.ts'
import { isWorking, type WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { newMessage } from '../messages/new-message.ts'
import { addChildTask } from './add-task.ts'
import { chatModel } from './chat-model.ts'
import { handingWork, isAtWork, type Task } from './child-tasks.ts'
import { messagesOf, stillWorkingEvent } from './reports/task-event.ts'

/** `signal` belongs to the call that gives out the work. After it is aborted, no task takes the work up. */
type ByCall = { signal?: AbortSignal | undefined; workspaceRef: WorkspaceActorRef }

type Fork = ByCall & {
  assignment: string
  chatId: ChatId
  /** The chat's shell call that starts the task. */
  partId?: PartId | undefined
  model: AIGatewayModel
  /** Called before the task's first turn. */
  onSession?: (sessionId: SessionId) => void
  title: string
}

/** Starts a task: a session beside the chat that knows the conversation so far and does part of its work. */
export async function startFork(fork: Fork): Promise<Task> {
  const { assignment, chatId, model, onSession, partId, signal, title, workspaceRef } = fork
  const chatSession = sessionOfChat(chatId)
  if (!chatSession) throw new Error(`${chatId} is not a chat.`)
  refuseWhenTrashed(workspaceRef, chatId)
  const { rolledOverAfterMessageId, rolledOverUnderUsableTokens, rolloverWindows } = unwrap(
    await ChatReads.session({ chatId, sessionId: chatSession }),
  )
  const history = unwrap(await ChatReads.history({ chatId, sessionId: chatSession }))
  const forkedAtMessageId = forkPoint(history, partId)
  const id = newSessionIn(chatId)
  const now = new Date()
  let message: SessionMessage | undefined
  const fields = {
    id,
    createdAt: now,
    updatedAt: now,
    title,
    ...(forkedAtMessageId && { forkedAtMessageId }),
    ...(rolledOverAfterMessageId && { rolledOverAfterMessageId }),
    ...(rolledOverUnderUsableTokens !== undefined && { rolledOverUnderUsableTokens }),
    ...(rolloverWindows && { rolloverWindows }),
  }
  return handingWork({ chatId, sessionId: id }, async () => {
    const task = await addChildTask(chatId, fields, async (handle) => {
      const built = await newMessage({
        chatId,
        fromChat: { kind: 'assignment', text: assignment.trim(), ...(partId && { call: { handle, partId } }) },
        // The task has no records of its own yet, so pass the history.
        history: history.filter((each) => each.role === 'session-context' || !forkedAtMessageId || each.id <= forkedAtMessageId),
        model,
        modelURI: model.uri,
        prompt: '',
        sessionId: id,
      })
      message = unwrap(built)
      refuseWhenStopped(signal)
    })
    if (message && signal?.aborted) {
      // The task exists by now. If this fails, it can still be given its assignment again.
      unwrap(await ChatWrites.saveMessageWithParts(message, chatId))
      refuseWhenStopped(signal)
    }
    onSession?.(id)
    workspaceRef.send({ type: 'createSession', id: chatId, message, model, sessionId: id })
    return task
  })
}

/** Returns the chat's message from which the task continues: the one with the call that starts it, or else the newest. */
function forkPoint(history: readonly SessionMessage[], partId: PartId | undefined): MessageId | undefined {
  const starting = partId && history.findLast(({ parts }) => parts.some(({ metadata }) => metadata.id === partId))
  return (starting ?? history.findLast(({ role }) => role !== 'session-context'))?.id
}

type Delivery = ByCall & {
  /** Starts the error message. */
  command: string
  /** Whether to interrupt the current step. */
  interrupt?: boolean
  task: Task
  text: string
}

/** Sends a message from the chat to its task. Returns whether the task was working at that moment. */
export async function deliver({ command, interrupt = false, signal, task, text, workspaceRef }: Delivery): Promise<{
  message: SessionMessage
  running: boolean
}> {
  const { chatId, id: sessionId } = task
  refuseWhenTrashed(workspaceRef, chatId)
  const model = await chatModel(command, chatId)
  const running = isWorking(workspaceRef, chatId, sessionId)
  return handingWork({ chatId, sessionId }, async () => {
    const message = unwrap(
      await newMessage({
        chatId,
        fromChat: { kind: 'message', text: text.trim() },
        joinedMidTurn: running,
        model,
        modelURI: model.uri,
        prompt: '',
        sessionId,
      }),
    )
    refuseWhenStopped(signal)
    unwrap(await ChatWrites.saveMessageWithParts(message, chatId))
    refuseWhenStopped(signal)
    workspaceRef.send({ type: 'addMessage', id: chatId, interrupt, message, model, saved: true, sessionId })
    return { message, running }
  })
}

/**
 * Lets a task go on that failed or was cut off by the end of the app. It isn't sent anything: the person asked for it, not the chat. Does
 * nothing if the task is at work again or has finished.
 */
export async function goOnWith(task: Task, workspaceRef: WorkspaceActorRef): Promise<void> {
  const { chatId, id: sessionId } = task
  refuseWhenTrashed(workspaceRef, chatId)
  const last = (await messagesOf(task)).findLast(({ role }) => role === 'assistant')
  if ((last && isFinishedReply(last)) || isAtWork(chatId, sessionId)) return
  const chatSession = sessionOfChat(chatId)
  await handingWork({ chatId, sessionId }, async () => {
    const model = await chatModel('Go on', chatId)
    // The chat was told that the task had ended, and would send it on once more.
    if (chatSession) await saveNote(chatId, chatSession, { type: 'data-taskEvent', data: { events: [await stillWorkingEvent(task)] } })
    unwrap(await ChatWrites.setting(chatId, sessionId, { field: 'askedAgain', value: newMessageIn(chatId) }))
    workspaceRef.send({ type: 'runSession', id: chatId, ifIdle: true, model, sessionId })
  })
}

/** Messages to a chat that is being deleted would stay unanswered. */
function refuseWhenTrashed(workspaceRef: WorkspaceActorRef, chatId: ChatId) {
  if (workspaceRef.isBeingTrashed(chatId)) throw new Error('this conversation is being moved to the trash.')
}

function refuseWhenStopped(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw new Error('the call was stopped.')
}

/** Returns the processes named with `--job`. Throws unless all of them are still running. */
export function handedJobs(jobs: readonly string[], chatSession: SessionId): string[] {
  // Otherwise, one could have itself taken back that way.
  if (jobs.length && isLeftProgramsCall()) throw new Error('--job is not for commands that were left running themselves.')
  const running = new Set(listBackgroundProcesses(chatSession).flatMap(({ id, status }) => (status === 'running' ? [id] : [])))
  const ids = jobs.map((job) => {
    const id = normalizeId(job.trim())
    if (!id || !running.has(id)) throw new Error(`--job ${job} is not a command of yours still running; \`jobs\` lists them.`)
    return id
  })
  return Array.from(new Set(ids))
}
