import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { MessageId, PartId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { ModelMessage, ToolResultPart } from 'ai'
import { handOffStepIn } from '../../notes/hand-off.ts'

// Relates two views of one history: the stored messages, and what a provider is sent of them.

/** A result as it is sent to the provider. */
export type RenderedResult = { text: string; /** The number of attached files. */ files: number }
export type ClearableResult = { messageId: MessageId; partId: PartId; toolCallId: string; toolName: string }

/** Shorter results and inputs are never cleared. */
const MIN_CLEARED_CHARACTERS = 600
const MIN_CLEARED_INPUT_CHARACTERS = 600

/**
 * Returns a function that gives each call in turn its key. Some providers reuse the id of an earlier call. Since both views hold the calls
 * in the same order, the later one is the second with its id in both.
 */
export function callKeys(): (toolCallId: string) => string {
  const seen = new Map<string, number>()
  return (id) => {
    const before = seen.get(id) ?? 0
    seen.set(id, before + 1)
    return before ? `${id}\n${before}` : id
  }
}

/** Returns how each result is sent, by its call's key. */
export function renderedToolResults(modelMessages: readonly ModelMessage[]): Map<string, RenderedResult> {
  const keyOf = callKeys()
  const rendered = new Map<string, RenderedResult>()
  for (const message of modelMessages) {
    if (message.role !== 'tool') continue
    for (const part of message.content) {
      if (part.type === 'tool-result') rendered.set(keyOf(part.toolCallId), renderedOutput(part.output))
    }
  }
  return rendered
}

export function renderedOutput(output: ToolResultPart['output']): RenderedResult {
  switch (output.type) {
    case 'text':
    case 'error-text':
      return { text: output.value, files: 0 }
    case 'json':
    case 'error-json':
      return { text: JSON.stringify(output.value, null, 2), files: 0 }
    case 'content': {
      const texts = output.value.flatMap((item) => (item.type === 'text' ? item.text : []))
      return { text: texts.join('\n\n'), files: output.value.length - texts.length }
    }
    case 'execution-denied':
      return { text: output.reason ?? '', files: 0 }
  }
}

/** What the person decided and what a skill says stay relevant for all of the work. */
const KEPT_TOOLS: ReadonlySet<string> = new Set(
  [TOOL_NAMES.askPermission, TOOL_NAMES.choose, TOOL_NAMES.loadSkill].map((name) => `tool-${name}`),
)
const isClearable = ({ type }: ToolPart) => !KEPT_TOOLS.has(type)

type AnsweredCall = { key: string; messageId: MessageId; part: ToolPart }
/** Cached, because each request needs the calls of its history several times. */
const callsIn = new WeakMap<readonly SessionMessage[], readonly AnsweredCall[]>()

/** Returns every call that has a result from the app in the request, with its key, oldest first. */
export function answeredCalls(messages: readonly SessionMessage[]): readonly AnsweredCall[] {
  const known = callsIn.get(messages)
  if (known) return known
  const keyOf = callKeys()
  const calls: AnsweredCall[] = []
  const handOff = handOffStepIn(messages)
  for (const message of messages) {
    for (const part of message.parts) {
      if (!isToolPart(part) || part.providerExecuted) continue
      const isAnswered = part.state === 'output-available' || part.state === 'output-error' || message === handOff
      if (isAnswered) calls.push({ key: keyOf(part.toolCallId), messageId: message.id, part })
    }
  }
  callsIn.set(messages, calls)
  return calls
}

/** Returns the results that can be cleared, oldest first, by their calls' keys. */
export function clearableResults(messages: readonly SessionMessage[], rendered: ReadonlyMap<string, RenderedResult>): ClearableResult[] {
  return answeredCalls(messages).flatMap(({ key, messageId, part }) => {
    const result = rendered.get(key)
    if (!isClearable(part) || !result || (!result.files && result.text.length < MIN_CLEARED_CHARACTERS)) return []
    return { messageId, partId: part.metadata.id, toolCallId: key, toolName: part.type.slice('tool-'.length) }
  })
}

/** Replaces the long texts in a call's input by a line that gives their length. Returns nothing if there are none. */
export function clearedInput(input: unknown): { input: Record<string, unknown>; characters: number } | undefined {
  if (typeof input !== 'object' || input === null || Array.isArray(input)) return undefined
  let characters = 0
  const cut = Object.entries(input).map(([key, value]: [string, unknown]) => {
    if (typeof value !== 'string' || value.length < MIN_CLEARED_INPUT_CHARACTERS) return [key, value] as const
    const told = `[${value.length} characters cleared from context]`
    characters += value.length - told.length
    return [key, told] as const
  })
  return characters ? { input: Object.fromEntries(cut), characters } : undefined
}
