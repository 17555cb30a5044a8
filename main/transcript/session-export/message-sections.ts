/*
 * Turns a session's messages into lines of Markdown, which callers spread into one document. The
 * messages converted for a model supply text, calls and results, while the stored message they
 * came from supplies times, metadata, persisted data and sources. One mutable set of sections goes
 * through the renderers: its counter numbers tool calls across the document, and its set of ids
 * keeps an unfinished call from being shown twice. The map of call times has to be built before
 * rendering, and the caller raises the turn itself.
 */
import type { ModelMessage, ToolModelMessage, UserModelMessage } from 'ai'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { words } from '../chat-markdown/markdown-text.ts'
import {
  fenceJson,
  fenceText,
  formatDuration,
  formatTimestamp,
  formatTimestampRange,
  renderToolInput,
  renderToolOutput,
  type CallTimes,
  type ModelOutput,
} from './export-text.ts'
import { servedModelOf } from './front-matter.ts'

/** Shared by the sections of one document. */
export type Sections = {
  times: ReadonlyMap<string, CallTimes>
  /** The calls that have been rendered so far, and their number. */
  rendered: Set<string>
  /**
   * An object, so that the copy made in renderContextMessage still raises the same counter.
   */
  count: { tools: number }
  turn: number
}

/**
 * If several parts share a call id, the last one's times win, as later pairs replace earlier ones
 * in a Map.
 */
export function buildToolCallTimestampMap(messages: readonly SessionMessage[]): Map<string, CallTimes> {
  const calls = messages.flatMap(({ id, parts }) => parts.filter(isToolPart).map((part) => ({ id, part })))
  return new Map(
    calls.map(({ id, part: { metadata, toolCallId } }) => [
      toolCallId,
      { made: metadata.createdAt, ran: metadata.startedAt, ended: metadata.endedAt, messageId: id },
    ]),
  )
}

/** Renders one message of the model client. `stored` is the message from which it was made. */
export function renderMessage(message: ModelMessage, stored: SessionMessage, sections: Sections): string[] {
  switch (message.role) {
    case 'assistant':
      // Only this one message is passed on, so results held in a following tool message aren't
      // found. Whole replies go to renderAssistantMessage directly.
      return renderAssistantMessage([message], stored, sections)
    case 'system':
      return renderSystemMessage(message.content, stored)
    case 'tool':
      return renderOrphanedToolMessage(message, sections)
    case 'user':
      return renderUserMessage(message, stored, sections.turn)
  }
}

const renderSystemMessage = (text: string, { metadata }: SessionMessage) => [
  `## System${formatTimestamp(metadata.createdAt)}`,
  '',
  ...fenceText(text),
]

function renderUserMessage({ content }: UserModelMessage, { metadata, parts }: SessionMessage, turn: number): string[] {
  const lines = [`## User (Turn ${turn})${formatTimestamp(metadata.createdAt)}`, '']
  if (typeof content === 'string') return [...lines, ...fenceText(content), ...parts.flatMap(renderPersistedData)]
  // Neighbouring texts share one fence, and a file or image ends it. Texts `a` and `b`, a file and
  // a text `c` give a fence with two lines, the file's line and a fence with `c`.
  let texts: string[] = []
  const endTexts = () => {
    if (texts.length) lines.push(...fenceText(texts.join('\n')))
    texts = []
  }
  for (const part of content) {
    if (part.type === 'text') texts.push(part.text)
    else if (part.type === 'file') {
      endTexts()
      lines.push(`*[File: ${words(`${part.filename ?? 'unknown'} (${part.mediaType})`)}]*`)
    } else if (part.type === 'image') {
      endTexts()
      lines.push('*[Image]*')
    }
  }
  endTexts()
  // A task's assignment, for example.
  return [...lines, ...parts.flatMap(renderPersistedData)]
}

/**
 * A part of type `data-other` gets the heading `Persisted Data: other`; other kinds of parts give
 * no lines, so callers can pass every part.
 */
const renderPersistedData = (part: SessionMessage['parts'][number]): string[] =>
  part.type.startsWith('data-') && 'data' in part
    ? ['', `### Persisted Data: ${words(part.type.slice('data-'.length))}`, '', ...fenceJson(part.data)]
    : []

/** Renders a stored reply: first its text and calls as a model reads them, then what a model isn't told. */
export function renderAssistantMessage(messages: readonly ModelMessage[], stored: SessionMessage, sections: Sections): string[] {
  const { count, rendered, times, turn } = sections
  // The heading and the empty line must stay the first two entries, because renderContextMessage
  // cuts off exactly two lines.
  const lines = [`## Assistant (Turn ${turn})${formatTimestamp(stored.metadata.createdAt)}`, '', ...renderAssistantMetadata(stored)]
  // Results sit in tool messages apart from the calls, so they are gathered first and each call
  // can be followed by its own.
  const results = new Map<string, ModelOutput>()
  for (const message of messages) {
    if (message.role !== 'tool') continue
    for (const part of message.content) if (part.type === 'tool-result') results.set(part.toolCallId, part.output as ModelOutput)
  }
  const storedCalls = new Map(stored.parts.filter(isToolPart).map((part) => [part.toolCallId, part]))
  for (const message of messages) {
    if (message.role !== 'assistant') continue
    const content = typeof message.content === 'string' ? [{ type: 'text' as const, text: message.content }] : message.content
    for (const part of content) {
      if (part.type === 'text' && part.text) lines.push(...fenceText(part.text, 'markdown'), '')
      if (part.type === 'reasoning' && part.text) lines.push('**Thinking:**', ...fenceText(part.text, 'text'), '')
      if (part.type !== 'tool-call') continue
      const call = storedCalls.get(part.toolCallId)
      const result = results.get(part.toolCallId)
      // A call without a result is shown with its state further down.
      if (!result && call && isUnfinished(call)) continue
      // Stops renderPersistedAssistantParts from showing a failed call again. If c1 waits for its
      // output, c2 failed and has a result, and c3 is still streaming its input, c2 becomes number
      // 1 here, and c1 and c3 become 2 and 3 further down.
      rendered.add(part.toolCallId)
      count.tools++
      lines.push(`### Tool Call ${count.tools}: ${words(part.toolName)}${formatTimestampRange(times.get(part.toolCallId))}`, '')
      lines.push(...renderToolInput(part.input))
      if (result) lines.push('', ...renderToolResult(part.toolName, result, count.tools))
      if (call) lines.push(...renderToolDiagnostics(call))
      lines.push('')
    }
  }
  lines.push(...renderPersistedAssistantParts(stored, sections))
  return lines
}

const renderToolResult = (name: string, output: ModelOutput, number: number): string[] => {
  const lines = renderToolOutput(output)
  return lines.length ? [`**Result ${number} (${words(name)}):**`, '', ...lines] : []
}

/** Renders results whose calls aren't in any reply. */
function renderOrphanedToolMessage({ content }: ToolModelMessage, { count }: Sections): string[] {
  return content.flatMap((part) => {
    if (part.type !== 'tool-result') return []
    // Takes the next number, so that the result can't share one with an earlier call. The number
    // is used up even if the output gives no lines.
    count.tools++
    return renderToolResult(part.toolName, part.output as ModelOutput, count.tools)
  })
}

/**
 * Calls in any other state are skipped by renderPersistedAssistantParts, so renderAssistantMessage
 * shows those even without a result.
 */
const UNFINISHED = new Set(['input-available', 'input-streaming', 'output-error'])
const isUnfinished = ({ state }: ToolPart) => UNFINISHED.has(state)

function renderPersistedAssistantParts({ parts }: SessionMessage, { count, rendered, times }: Sections): string[] {
  const lines: string[] = []
  // The first source with an id wins, and the order of appearance is kept. A repeated one falls
  // through to renderPersistedData, which gives nothing for it.
  const sources = new Map<string, object>()
  for (const part of parts) {
    if (part.type === 'source-url' && !sources.has(part.sourceId)) {
      sources.set(part.sourceId, { sourceId: part.sourceId, title: part.title, type: 'url', url: part.url })
    } else if (part.type === 'source-document' && !sources.has(part.sourceId)) {
      const { filename, mediaType, sourceId, title } = part
      sources.set(sourceId, { filename, mediaType, sourceId, title, type: 'document' })
    } else if (isToolPart(part) && isUnfinished(part) && !rendered.has(part.toolCallId)) {
      rendered.add(part.toolCallId)
      count.tools++
      const status = part.state === 'output-error' ? 'failed' : `incomplete: ${part.state}`
      // Leaves out when the call began to run, so the heading's range rests on when it was made
      // and, if known, when it ended.
      const { ran: _, ...made } = times.get(part.toolCallId) ?? { made: part.metadata.createdAt }
      const name = words(part.type.slice('tool-'.length))
      lines.push('', `### Tool Call ${count.tools}: ${name} *(${status})*${formatTimestampRange(made)}`, '')
      lines.push(...renderToolInput(part.input), ...renderToolDiagnostics(part))
    } else lines.push(...renderPersistedData(part))
  }
  if (sources.size) lines.push('', '### Sources', '', ...fenceJson(Array.from(sources.values())))
  return lines
}

function renderToolDiagnostics({ approval, errorText, preliminary, providerExecuted, state, title }: ToolPart): string[] {
  // A call that succeeded without a title, approval or other mark gets no block. A waiting one
  // without these doesn't either, as its heading names the state.
  if (state !== 'output-error' && !approval && !preliminary && !providerExecuted && !title) return []
  const known = { state, title, errorText, providerExecuted, preliminary, approval }
  return ['', '**Persisted tool diagnostics:**', '', ...fenceJson(known)]
}

function renderAssistantMetadata(message: SessionMessage): string[] {
  const { metadata } = message
  const served = servedModelOf(message)
  const { usage } = metadata
  // A count of 0 is shown as 0; only a missing one becomes `unknown`.
  const counted = (name: string, value: number | undefined) => `${name}=${value ?? 'unknown'}`
  // Absent optional fields become falsy entries, which the filter removes. Durations are compared
  // with undefined, so one of 0 ms is still listed.
  const fields = [
    `provider=${metadata.providerId}`,
    `model=${metadata.modelId}`,
    served !== undefined && `served=${served}`,
    metadata.aiGatewayModel && `modelUri=${metadata.aiGatewayModel.uri}`,
    metadata.synthetic && 'synthetic=true',
    `finishReason=${metadata.finishReason}`,
    ...(usage
      ? [
          counted('inputTokens', usage.inputTokens),
          counted('cacheReadTokens', usage.inputTokenDetails?.cacheReadTokens),
          counted('cacheWriteTokens', usage.inputTokenDetails?.cacheWriteTokens),
          counted('noCacheTokens', usage.inputTokenDetails?.noCacheTokens),
          counted('outputTokens', usage.outputTokens),
          counted('reasoningTokens', usage.outputTokenDetails?.reasoningTokens),
          counted('textTokens', usage.outputTokenDetails?.textTokens),
          counted('totalTokens', usage.totalTokens),
        ]
      : []),
    metadata.msToFirstChunk !== undefined && `timeToFirstChunk=${formatDuration(metadata.msToFirstChunk)}`,
    metadata.msToFinish !== undefined && `generationDuration=${formatDuration(metadata.msToFinish)}`,
    metadata.completionTokensPerSecond !== undefined && `completionTokensPerSecond=${metadata.completionTokensPerSecond}`,
  ].filter(Boolean)
  const lines = [`*Response metadata: ${words(fields.join(', '))}*`, '']
  return metadata.error ? [...lines, '**Assistant error:**', ...fenceJson(metadata.error), ''] : lines
}

const CONTEXT_KINDS = { system: 'System Context', user: 'Agent Context', assistant: 'Assistant Context' }

export function renderContextMessage(messages: readonly ModelMessage[], stored: SessionMessage, sections: Sections): string[] {
  const { agentName, createdAt, realRole } = stored.metadata
  const [first] = messages
  if (!realRole || !first) return []
  // Ids rendered in the context are kept apart from those of the replies, but the counter is
  // shared, so the first call of a reply may not be number 1. Turn 0 only appears in the heading
  // that is cut off below.
  const own = { ...sections, rendered: new Set<string>(), turn: 0 }
  const section = realRole === 'assistant' ? renderAssistantMessage(messages, stored, own) : renderMessage(first, stored, own)
  return [`### ${CONTEXT_KINDS[realRole]} (${agentName})${formatTimestamp(createdAt)}`, '', ...section.slice(2)]
}
