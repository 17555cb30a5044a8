import { isRecord } from '@tesselwick/shared/is-record.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { HistoryBlock, HistoryFrame } from '../driver/frames.ts'
import { fileWords, textBlock } from '../session/content/blocks.ts'
import { reasoningMetadataOf } from '../session/content/reasoning-metadata.ts'
import { mcpContentToBlock, toolResultToMCP } from '../session/content/tool-results.ts'
import { turnContent } from '../session/content/turn-content.ts'
import type { AssistantPart, PromptMessage, ToolResultPart } from '../session/prompt.ts'

type ReplayOptions = {
  /** The prefix that Claude Code gives the names of the app's tools. */
  toolPrefix: string
  /** The open tool calls at the end of the conversation so far. Their results may come first. */
  awaited?: readonly string[]
  /** Set if the messages continue from the middle of a conversation, so that a reply may come first. */
  isFork?: boolean
}
type ToolCallPart = Extract<AssistantPart, { type: 'tool-call' }>

/** Claude Code's own name for web search, which replaces that of the app's search tool. */
const WEB_SEARCH = 'WebSearch'

/**
 * Converts messages to frames of Claude Code's history, which must end with the user's side. Throws on anything that its service would
 * reject: a call without its result right after it, a result without its call, or an unknown tool.
 */
export function replayFrames(messages: readonly PromptMessage[], { awaited = [], isFork, toolPrefix }: ReplayOptions): HistoryFrame[] {
  const frames: HistoryFrame[] = []
  /** The replacement ids of unanswered calls, by original id. */
  const open = new Map(awaited.map((id) => [id, id]))
  const taken = new Set(awaited)

  const say = (blocks: HistoryBlock[]) => {
    if (!blocks.length) return
    const last = frames.at(-1)
    if (last?.role === 'user') last.content.push(...blocks)
    else frames.push({ role: 'user', content: [...blocks] })
  }
  const refuseOpenCalls = () => {
    if (open.size) throw new Error(`no result follows the calls ${[...open.keys()].join(', ')}`)
  }
  const answer = (part: ToolResultPart) => {
    const id = open.get(part.toolCallId)
    if (id === undefined) throw new Error(`a result answers no call: ${part.toolCallId}`)
    open.delete(part.toolCallId)
    const { content, isError } = toolResultToMCP(part.output)
    const blocks = content.flatMap((item) => mcpContentToBlock(item) ?? []).filter((block) => block.type !== 'text' || block.text.trim())
    say([{ type: 'tool_result', tool_use_id: id, content: blocks, ...(isError && { is_error: true }) }])
  }
  const call = ({ input, providerExecuted, toolCallId, toolName }: ToolCallPart): HistoryBlock => {
    if (providerExecuted && toolName !== TOOL_NAMES.webSearch) throw new Error(`another provider ran ${toolName}`)
    // Other providers' ids may be empty, contain characters that this service rejects, or repeat in a later reply.
    const plain = toolCallId.replaceAll(/[^\w-]/g, '_') || 'call'
    let id = plain
    for (let count = 2; taken.has(id); count++) id = `${plain}_${count}`
    taken.add(id)
    open.set(toolCallId, id)
    const isObject = isRecord(input)
    return { type: 'tool_use', id, name: providerExecuted ? WEB_SEARCH : toolPrefix + toolName, input: isObject ? input : { input } }
  }

  for (const message of messages) {
    if (message.role === 'tool') {
      for (const part of message.content) if (part.type === 'tool-result') answer(part)
      continue
    }
    if (message.role !== 'assistant') {
      refuseOpenCalls()
      say(turnContent([message]))
      continue
    }
    let frame: Extract<HistoryFrame, { role: 'assistant' }> | undefined
    for (const part of message.content) {
      if (part.type === 'tool-result') {
        answer(part)
        // What the reply says after a search responds to the results, so it starts a new frame.
        frame = undefined
        continue
      }
      const told: Told | undefined = part.type === 'tool-call' ? () => ({ block: call(part) }) : toldPart(part)
      if (!told) continue
      if (!frame) {
        if (!frames.length && !isFork) throw new Error('the history begins with a reply')
        refuseOpenCalls()
        frames.push((frame = { role: 'assistant', content: [] }))
      }
      const { block, model } = told()
      frame.content.push(block)
      if (model) frame.model ??= model
    }
  }
  refuseOpenCalls()
  if (frames.at(-1)?.role !== 'user') throw new Error('the history ends on a reply')
  return frames
}

type Told = () => { block: HistoryBlock; model?: string }

/** Undefined for parts that this service can't use. */
function toldPart(part: Exclude<AssistantPart, ToolCallPart | ToolResultPart>): Told | undefined {
  if (part.type === 'text') return part.text.trim() ? () => ({ block: textBlock(part.text) }) : undefined
  if (part.type === 'file') return () => ({ block: textBlock(fileWords(part)) })
  if (part.type !== 'reasoning') return undefined
  // Only reasoning signed by this service is its own.
  const { model, redactedData, signature } = reasoningMetadataOf(part.providerOptions)
  if (redactedData !== undefined) return () => ({ block: { type: 'redacted_thinking', data: redactedData }, model })
  return signature === undefined ? undefined : () => ({ block: { type: 'thinking', thinking: part.text, signature }, model })
}
