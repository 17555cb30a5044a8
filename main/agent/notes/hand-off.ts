import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { STOPPED_CALL_TEXTS } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'
import type { ModelMessage } from 'ai'

// A task continues its chat's conversation, including the step that started it. That step's calls read as done, whatever became of them, so
// that the task neither repeats them nor sees what the chat did later.

/** Parts that a chat's run adds to the last step of its turn afterwards. They belong to the chat, not to its task. */
const CHAT_TURN_PARTS: ReadonlySet<string> = new Set<SessionMessagePart['type']>([
  'data-chatChanges',
  'data-maxSteps',
  'data-outputLimit',
  'data-setupChanges',
])

/** By part id: the text of the call's result, and the provider's id for the call. */
type HandOffResults = ReadonlyMap<string, { text: string; toolCallId: string }>

const MADE_BY_THE_CHAT = 'The conversation made this call in the step that started you, and has its result.'
const startedTask = (handle: string) =>
  `Started task ${handle}. That is you: the conversation goes on without you, and the rest of this step is its own. Your assignment follows.`

/** Rewrites the chat's last step in a task's history so that it shows only the assignment. Returns any other history unchanged. */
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

/** Returns the chat's step that started a task, from that task's history. */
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

/** Returns the call as finished, since the chat's own may still run. Uses the part's id, because some providers reuse theirs. */
function settledCall(part: ToolPart, output: string): ToolPart {
  const { errorText: _, preliminary: __, ...call } = part
  return { ...call, toolCallId: call.metadata.id, state: 'output-available', output }
}

/** Restores the calls' own ids in the converted messages, with the fixed texts as results. */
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

/** Tells the model that the person, or a task's chat, stopped a call. Otherwise it would take the stop for a failure and try again. */
export function withStoppedToolCallModelText(part: SessionMessagePart): SessionMessagePart {
  if (!isToolPart(part) || part.state !== 'output-error' || part.errorText !== STOPPED_CALL_TEXTS.person) return part
  const errorText =
    part.metadata.stoppedBy === 'agent'
      ? 'The conversation that started this task stopped this. Do not run it again unless it asks.'
      : 'The user stopped this. Do not run it again unless they ask.'
  return { ...part, errorText }
}
