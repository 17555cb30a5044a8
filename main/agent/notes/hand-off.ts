import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { STOPPED_CALL_TEXTS } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'
import type { ModelMessage } from 'ai'

// A task carries its chat's conversation on through the step that started it. Its calls read as done, whatever
// became of them, so that the task neither repeats them nor sees what the chat did since.

/** What a chat's run writes onto the last step of its turn once that is over: the chat's, not its task's. */
const CHAT_TURN_PARTS: ReadonlySet<string> = new Set<SessionMessagePart['type']>([
  'data-chatChanges',
  'data-maxSteps',
  'data-outputLimit',
  'data-setupChanges',
])

/** By part id: what the call's result reads as, and the id that the provider gave the call. */
type HandOffResults = ReadonlyMap<string, { text: string; toolCallId: string }>

const MADE_BY_THE_CHAT = 'The conversation made this call in the step that started you, and has its result.'
const startedTask = (handle: string) =>
  `Started task ${handle}. That is you: the conversation goes on without you, and the rest of this step is its own. Your assignment follows.`

/** The history of a task with its chat's last step rewritten from the assignment alone; any other history as it is. */
export function withHandOffCalls(messages: readonly SessionMessage[]): { messages: readonly SessionMessage[]; results: HandOffResults } {
  const results = new Map<string, { text: string; toolCallId: string }>()
  const call = startingCallOf(messages)
  const step = handOffStepIn(messages)
  if (!call || !step) return { messages, results }
  const parts = step.parts.flatMap((part): SessionMessagePart[] => {
    if (CHAT_TURN_PARTS.has(part.type)) return []
    if (!isToolPart(part) || part.providerExecuted) return [part]
    const { id } = part.metadata
    const text = id === call.partId ? startedTask(call.handle) : MADE_BY_THE_CHAT
    results.set(id, { text, toolCallId: part.toolCallId })
    return [settledCall(part, text)]
  })
  return { messages: messages.with(messages.indexOf(step), { ...step, parts }), results }
}

/** The step of its chat that started a task, in the history of that task. */
export function handOffStepIn(messages: readonly SessionMessage[]): SessionMessage | undefined {
  const call = startingCallOf(messages)
  return call && messages.findLast(({ parts }) => parts.some(({ metadata }) => metadata.id === call.partId))
}

function startingCallOf(messages: readonly SessionMessage[]) {
  for (const { parts } of messages) {
    for (const part of parts) {
      if (part.type === 'data-fromChat' && part.data.kind === 'assignment' && part.data.call) return part.data.call
    }
  }
  return undefined
}

/**
 * The call under its part's id, which no other call has: some providers use theirs again. It reads as ended, since
 * the chat's may still run.
 */
function settledCall(part: ToolPart, output: string): ToolPart {
  const { errorText: _, preliminary: __, ...call } = part
  return { ...call, toolCallId: call.metadata.id, state: 'output-available', output }
}

/** The converted messages with the calls' own ids back, and the fixed texts as their results. */
export function withHandOffResults(messages: ModelMessage[], results: HandOffResults): ModelMessage[] {
  if (!results.size) return messages
  return messages.map((message) => {
    if (message.role === 'assistant' && typeof message.content !== 'string') {
      const content = message.content.map((part) => {
        const found = part.type === 'tool-call' ? results.get(part.toolCallId) : undefined
        return found ? { ...part, toolCallId: found.toolCallId } : part
      })
      return { ...message, content } as ModelMessage
    }
    if (message.role !== 'tool') return message
    const content = message.content.map((part) => {
      const found = part.type === 'tool-result' ? results.get(part.toolCallId) : undefined
      return found ? { ...part, toolCallId: found.toolCallId, output: { type: 'text' as const, value: found.text } } : part
    })
    return { ...message, content } as ModelMessage
  })
}

/** What the stop of a person, or of a chat for its task, says to the model, which would otherwise take the stop for a failure and try again. */
export function withStoppedToolCallModelText(part: SessionMessagePart): SessionMessagePart {
  if (!isToolPart(part) || part.state !== 'output-error' || part.errorText !== STOPPED_CALL_TEXTS.person) return part
  const errorText =
    part.metadata.stoppedBy === 'agent'
      ? 'The conversation that started this task stopped this. Do not run it again unless it asks.'
      : 'The user stopped this. Do not run it again unless they ask.'
  return { ...part, errorText }
}
