/*
 * Turns the messages of a Claude Code session into the stream parts of one reply, and gathers what
 * the next step needs to know. `readReply` pulls messages and hands them in order to a
 * `ReplyReader`, which holds the state of the reply: open blocks, searches, usage and stop reason.
 * Stream events build texts, reasoning and calls, while user messages bring the results of
 * searches. The reply ends at a message that calls the app's tools or at the result of the turn. A
 * search moves from `asked` to `running` once it is reported, and whatever is still running is
 * closed as failed before the finish part.
 */
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { WebSearchResults } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import { z } from 'zod'
import type { ClaudeCodeMessage, ClaudeCodeResult } from '../driver/messages.ts'
import type { ClaudeCodeSession } from '../session/claude-code-session.ts'
import { planError, resultFailureKind } from '../session/failures.ts'
import { nextMessage } from '../session/read-messages.ts'
import { TOOL_PREFIX } from '../session/tool-server.ts'
import type { StreamPart } from './language-model.ts'
import { finishReasonOf, rateLimitMetadata, toolUseIdsOf, usageOf, webSearchOf, type WebSearch } from './reply-facts.ts'

/** What the next step needs to know about a reply. */
export type Reply = {
  /** The transcript's entry at the end of the reply. Absent if the conversation can't be cut there. */
  leaf?: string
  /**
   * One entry for each text block that has ended, so a text cut off midway is missing here.
   */
  texts: string[]
  /** The calls whose results Claude Code is waiting for. */
  awaitingToolCallIds: string[]
  /** The model's context window, if Claude Code reported it. */
  contextWindow?: number
}

const WEB_SEARCH = 'WebSearch'
const NO_RESULT = 'The search ended without a result.'

/**
 * Reads a reply up to its end, or up to calls of the app's tools, where the app has to act. Anything that Claude Code does by itself in
 * between, such as a search, is part of the reply.
 */
export async function* readReply(session: ClaudeCodeSession, providerConfigId: string): AsyncGenerator<StreamPart, Reply, void> {
  const reader = new ReplyReader(session, providerConfigId)
  for (;;) {
    const message = await nextMessage(session)
    // Messages with a parent call belong to work nested under that call. Dropped here, they can't
    // move the leaf, replace open blocks or overwrite the usage.
    if ('parent_tool_use_id' in message && message.parent_tool_use_id) continue
    // `failureOf` reads only later messages, so the words of this one are passed along.
    if (message.type === 'assistant' && message.error) throw await failureOf(session, message.error, wordsOf(message))
    yield* reader.take(message)
    // Checked after the yield, so the finish part reaches the consumer before the generator
    // returns.
    if (reader.isOver) return reader.reply
  }
}

const wordsOf = ({ message }: Extract<ClaudeCodeMessage, { type: 'assistant' }>) =>
  message.content.map(({ text }) => (typeof text === 'string' ? text : '')).join('')

/**
 * Reads on until the end of the turn, since only its result names some kinds of failure, and only a report before that says that the plan
 * is used up.
 */
async function failureOf(session: ClaudeCodeSession, named: string, words: string): Promise<Error> {
  for (;;) {
    const { done, value } = await session.messages.next()
    // If the messages end without a result, the name given by the assistant message has to do.
    if (done || !value) return planError(named, words, session.rateLimit)
    // This loop reads the messages directly, so it stores the report itself for `planError` to
    // use.
    if (value.type === 'rate_limit_event') session.rateLimit = value.rate_limit_info
    if (value.type !== 'result') continue
    const kind = resultFailureKind(value)
    return planError(kind === 'prompt_too_long' || kind === 'image_error' ? kind : named, words, session.rateLimit)
  }
}

const BlockSchema = z.object({
  type: z.string(),
  id: z.string().optional(),
  name: z.string().optional(),
  /** Present for encrypted reasoning. */
  data: z.string().optional(),
})
/**
 * Events of other types fail the parse, and `take` then yields nothing for them. The usage objects
 * are loose because a plain object schema would strip every count.
 */
const EventSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('message_start'),
    message: z.object({ id: z.string().optional(), model: z.string().optional(), usage: z.looseObject({}).nullish() }),
  }),
  z.object({ type: z.literal('content_block_start'), index: z.number(), content_block: BlockSchema }),
  z.object({
    type: z.literal('content_block_delta'),
    index: z.number(),
    delta: z.object({
      text: z.string().optional(),
      thinking: z.string().optional(),
      signature: z.string().optional(),
      partial_json: z.string().optional(),
    }),
  }),
  z.object({ type: z.literal('content_block_stop'), index: z.number() }),
  z.object({
    type: z.literal('message_delta'),
    delta: z.object({ stop_reason: z.string().nullish() }),
    usage: z.looseObject({}).nullish(),
  }),
  z.object({ type: z.literal('message_stop') }),
])
type Event = z.infer<typeof EventSchema>

/** A block that is still arriving. `id` is that of the part; `held` is its text, input or signature so far. */
type Block = z.infer<typeof BlockSchema> & { id: string; held: string }

/**
 * Reads one reply and can't be reused for a second. Messages must come in order of arrival: deltas
 * and stops find their block by the index that a start event has registered.
 */
class ReplyReader {
  /**
   * Filled while messages arrive, and complete only once `isOver` is set.
   */
  readonly reply: Reply = { texts: [], awaitingToolCallIds: [] }
  isOver = false
  private readonly session: ClaudeCodeSession
  private readonly providerConfigId: string
  /**
   * Open blocks by their index in the current message. Indexes repeat in the next message, so
   * `message_start` clears the map.
   */
  private readonly blocks = new Map<number, Block>()
  /** Searches requested by the current message, with their input. */
  private readonly asked = new Map<string, string>()
  /** Searches that have been reported and have no results yet. */
  private readonly running = new Set<string>()
  /**
   * Supplies ids for blocks that come without one. It runs on across messages: if the first
   * message's text gets "0", the next message's text gets "1", and their parts don't mix.
   */
  private partCount = 0
  private model: string | undefined
  private stopReason: string | null | undefined
  /** From the last message: how much of the context window the conversation fills. */
  private usage: Record<string, unknown> = {}

  constructor(session: ClaudeCodeSession, providerConfigId: string) {
    this.session = session
    this.providerConfigId = providerConfigId
  }

  take(message: ClaudeCodeMessage): StreamPart[] {
    if (message.type === 'assistant' && message.uuid) this.reply.leaf = message.uuid
    if (message.type === 'user') return this.takeResults(message)
    if (message.type === 'result') return this.end(message)
    if (message.type !== 'stream_event') return []
    const event = EventSchema.safeParse(message.event).data
    return event ? this.takeEvent(event) : []
  }

  private takeEvent(event: Event): StreamPart[] {
    switch (event.type) {
      case 'message_start': {
        const { id, model, usage } = event.message
        this.blocks.clear()
        this.model = model
        // Starts again from this message's counts, so the reply's usage is that of its last
        // message and not a sum. The copy keeps later merging out of the event's own object.
        this.usage = { ...usage }
        // A new message shows that the model has gone on, so searches still waiting for a result
        // are closed first.
        return [...this.endSearches(), { type: 'response-metadata', ...(id && { id }), ...(model && { modelId: model }) }]
      }
      case 'content_block_start':
        return this.beginBlock(event.index, event.content_block)
      case 'content_block_delta': {
        const block = this.blocks.get(event.index)
        return block ? this.growBlock(block, event.delta) : []
      }
      case 'content_block_stop': {
        const block = this.blocks.get(event.index)
        this.blocks.delete(event.index)
        return block ? this.endBlock(block) : []
      }
      case 'message_delta':
        this.stopReason = event.delta.stop_reason
        // A null leaves the earlier count in place: after a start with 35 input tokens, a delta
        // with null input and 7 output tokens gives 35 and 7.
        for (const [name, value] of Object.entries(event.usage ?? {})) if (value !== null) this.usage[name] = value
        return []
      case 'message_stop':
        return this.endMessage()
    }
  }

  private beginBlock(index: number, begun: z.infer<typeof BlockSchema>): StreamPart[] {
    const block: Block = { ...begun, id: begun.id ?? String(this.partCount++), held: '' }
    this.blocks.set(index, block)
    const { id, type } = block
    if (type === 'text') return [{ type: 'text-start', id }]
    if (type === 'thinking' || type === 'redacted_thinking') return [{ type: 'reasoning-start', id }]
    // Calls of Claude Code's own tools give no part here. Searches are reported whole when the
    // message stops.
    return this.isOfApp(block) ? [{ type: 'tool-input-start', id, toolName: toolNameOf(block) }] : []
  }

  private growBlock(block: Block, { partial_json, signature, text, thinking }: Extract<Event, { type: 'content_block_delta' }>['delta']) {
    const parts: StreamPart[] = []
    const { id } = block
    // Thinking is not added, so for a reasoning block `held` ends up as the signature alone, which
    // `endBlock` relies on.
    block.held += text ?? partial_json ?? signature ?? ''
    if (text !== undefined) parts.push({ type: 'text-delta', id, delta: text })
    if (thinking !== undefined) parts.push({ type: 'reasoning-delta', id, delta: thinking })
    if (partial_json !== undefined && this.isOfApp(block)) parts.push({ type: 'tool-input-delta', id, delta: partial_json })
    return parts
  }

  private endBlock(block: Block): StreamPart[] {
    const { data, held, id, type } = block
    if (type === 'text') {
      this.reply.texts.push(held)
      return [{ type: 'text-end', id }]
    }
    if (type === 'thinking' || type === 'redacted_thinking') {
      // Claude's service accepts the reasoning again only with these.
      const own = {
        ...(this.model && { model: this.model }),
        ...(held && { signature: held }),
        ...(data !== undefined && { redactedData: data }),
      }
      return [{ type: 'reasoning-end', id, providerMetadata: { 'claude-account': own } }]
    }
    // A call without arguments may send no input at all, and an empty string is not valid JSON.
    const input = held || '{}'
    // Only noted for now, since `endMessage` decides by the message's other calls whether to
    // report it.
    if (block.name === WEB_SEARCH) this.asked.set(id, input)
    if (!this.isOfApp(block)) return []
    this.reply.awaitingToolCallIds.push(id)
    return [
      { type: 'tool-input-end', id },
      { type: 'tool-call', toolCallId: id, toolName: toolNameOf(block), input },
    ]
  }

  private isOfApp({ name, type }: Block): boolean {
    return type === 'tool_use' && name !== undefined && !this.session.builtInTools.has(name)
  }

  private endMessage(): StreamPart[] {
    const asked = [...this.asked]
    this.asked.clear()
    // Claude Code now waits for the app, so the reply ends here without a result message.
    if (this.reply.awaitingToolCallIds.length) {
      // If searches are among the calls, their results come with the next reply. A conversation cut here would lack them.
      if (asked.length) this.reply.leaf = undefined
      return this.finish({ unified: 'tool-calls', raw: this.stopReason ?? undefined })
    }
    // With no call for the app to answer, the reply goes on and Claude Code runs these searches
    // itself.
    return asked.map(([id, input]) => this.tellSearch(id, input))
  }

  private tellSearch(toolCallId: string, input: string): StreamPart {
    this.running.add(toolCallId)
    return { type: 'tool-call', toolCallId, toolName: TOOL_NAMES.webSearch, input, providerExecuted: true, dynamic: true }
  }

  private takeResults(message: Extract<ClaudeCodeMessage, { type: 'user' }>): StreamPart[] {
    const search = webSearchOf(message)
    // A message without readable search results may still answer a running search, which then
    // counts as failed. Ids of other calls are ignored by `endSearches`.
    if (!search) return this.endSearches(toolUseIdsOf(message))
    // A search asked for next to calls of the app's tools was not reported in that reply. Its call
    // is made up here from the query, so that the result doesn't arrive without one.
    const told = this.running.has(search.id) ? [] : [this.tellSearch(search.id, JSON.stringify({ query: search.query }))]
    this.running.delete(search.id)
    const result = { state: 'success' as const, results: this.resultsOf(search) }
    return [...told, { type: 'tool-result', toolCallId: search.id, toolName: TOOL_NAMES.webSearch, result, dynamic: true }]
  }

  private resultsOf({ sources, summary }: WebSearch): WebSearchResults {
    return {
      kind: 'summary',
      modelId: this.model ?? this.session.modelId,
      provider: { id: this.providerConfigId, type: 'claude-account' },
      sources: sources.flatMap((source) => SourceSchema.safeParse(source).data ?? []),
      text: summary,
      usage: {},
    }
  }

  /** Reports searches without a result as failed. */
  private endSearches(ids: readonly string[] = [...this.running]): StreamPart[] {
    // The default list is a copy, because the set shrinks during the loop.
    return ids.flatMap((toolCallId): StreamPart[] => {
      // `delete` returns false for an id that isn't running, so no search is ended twice.
      if (!this.running.delete(toolCallId)) return []
      return [{ type: 'tool-result', toolCallId, toolName: TOOL_NAMES.webSearch, result: NO_RESULT, isError: true, dynamic: true }]
    })
  }

  private end({ modelUsage, stop_reason }: ClaudeCodeResult): StreamPart[] {
    const { modelId } = this.session
    // The model that answered may be listed under another name than the one requested, so its own
    // name is tried first.
    this.reply.contextWindow = (modelUsage?.[this.model ?? modelId] ?? modelUsage?.[modelId])?.contextWindow
    // The streamed stop reason wins. The result's is used if that one is null or never came.
    return this.finish(finishReasonOf(this.stopReason ?? stop_reason))
  }

  private finish(finishReason: Extract<StreamPart, { type: 'finish' }>['finishReason']): StreamPart[] {
    // Both ways to end a reply pass through here, which makes `readReply` stop.
    this.isOver = true
    const { rateLimit } = this.session
    const providerMetadata = rateLimit && { providerMetadata: rateLimitMetadata(rateLimit) }
    return [...this.endSearches(), { type: 'finish', finishReason, usage: usageOf(this.usage), ...providerMetadata }]
  }
}

const toolNameOf = ({ name = '' }: Block) => (name.startsWith(TOOL_PREFIX) ? name.slice(TOOL_PREFIX.length) : name)

/**
 * A source that has no web address, or has one such as `ftp:`, fails this parse and is left out,
 * while the others stay.
 */
const SourceSchema = z.object({ title: z.string().optional(), url: z.url({ protocol: /^https?$/ }) })
