import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { drawnMessages } from '@tesselwick/workspace/lib/transcript/drawn-messages.ts'
import { latestStepIn } from '@tesselwick/workspace/lib/transcript/latest-step.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { taskSlices } from '@tesselwick/workspace/lib/transcript/task-slices.ts'
import type { Frame, ScriptedTask } from '../-scenarios/frame.ts'

/** When a chat starts a task: the index of the frame, and the time. */
type TaskStart = { at: number; startedAt: Date }
/** By the tasks' session ids, in the order in which they start. */
type TaskStarts = ReadonlyMap<SessionId, TaskStart>

/** A scripted task ends this many frames before its chat. */
const FRAMES_LEFT_TO_THE_CHAT = 3

/** The tasks that a chat's calls start. */
export function taskStartsIn(frames: readonly Frame[]): TaskStarts {
  const starts = new Map<SessionId, TaskStart>()
  for (const [at, { mark, messages }] of frames.entries()) {
    if (mark.kind !== 'call' || mark.phase !== 'done') continue
    for (const { parts } of drawnMessages(messages.slice(-1)))
      for (const part of parts)
        for (const id of part.type === 'step' ? (part.startedTasks ?? []) : [])
          if (!starts.has(id)) starts.set(id, { at, startedAt: part.metadata.endedAt ?? part.metadata.createdAt })
  }
  return starts
}

type TaskMoment = { start: number; index: number; lastIndex: number }

/** The task's own frame that belongs to a frame of the chat. */
export function taskFrame({ frames }: Pick<ScriptedTask, 'frames'>, { index, lastIndex, start }: TaskMoment): number {
  const last = frames.length - 1
  const share = (index - start) / Math.max(lastIndex - FRAMES_LEFT_TO_THE_CHAT - start, 1)
  return Math.min(Math.max(Math.round(share * last), 0), last)
}

type TasksInput = {
  chatId: ChatId
  index: number
  lastIndex: number
  /** All of the chat's parts up to the frame. */
  parts: readonly SessionMessagePart[]
  scripted?: Readonly<Record<string, ScriptedTask>>
  starts: TaskStarts
}
type Told = Pick<ListedTask, 'createdAt' | 'slices' | 'status' | 'step' | 'stoppable' | 'title' | 'updatedAt' | 'working'>

/** A chat's tasks at a frame, as the app would list them. */
export function taskRecordsAt({ chatId, index, lastIndex, parts, scripted = {}, starts }: TasksInput): ListedTask[] {
  return [...starts].flatMap(([id, { at, startedAt }], place) => {
    // The task hasn't started yet.
    if (at > index) return []
    const own = { id, chatId, handle: `t${place + 1}` }
    const script = scripted[id]
    if (!script) return [{ ...own, ...(endedTask(id, startedAt, parts) ?? begunTask(startedAt)) }]
    const shown = taskFrame(script, { index, lastIndex, start: at })
    const { messages } = script.frames[shown]
    return [{ ...own, ...scriptedTask(script, messages, { startedAt, working: shown < script.frames.length - 1 }) }]
  })
}

function scriptedTask(
  { ended, title }: ScriptedTask,
  messages: Frame['messages'],
  { startedAt, working }: { startedAt: Date; working: boolean },
): Told {
  const createdAt = messages.at(0)?.metadata.createdAt ?? startedAt
  const step = latestStepIn(messages)
  return {
    createdAt,
    slices: taskSlices(messages),
    status: working ? { kind: 'running', line: step ?? 'Working' } : { kind: 'done', line: ended, summary: ended },
    ...(step !== undefined && { step }),
    stoppable: working,
    title,
    updatedAt: messages.at(-1)?.metadata.createdAt ?? createdAt,
    working,
  }
}

/** An ended task, according to what the chat was told. */
function endedTask(id: SessionId, startedAt: Date, parts: readonly SessionMessagePart[]): Told | undefined {
  for (const part of parts) {
    if (part.type !== 'data-taskEvent') continue
    const event = part.data.events.find(({ sessionId, status }) => sessionId === id && status !== 'overdue')
    if (!event) continue
    const { status, title } = event
    const summary = event.summary?.split('```', 1)[0].trim()
    return {
      createdAt: startedAt,
      slices: [],
      status: { kind: status === 'error' ? 'failed' : 'done', line: summary ?? title, ...(summary !== undefined && { summary }) },
      stoppable: false,
      title,
      updatedAt: part.metadata.createdAt,
      working: false,
    }
  }
  return undefined
}

const begunTask = (startedAt: Date): Told => ({
  createdAt: startedAt,
  slices: [],
  status: { kind: 'running', line: 'Working' },
  stoppable: true,
  title: 'Task',
  updatedAt: startedAt,
  working: true,
})
