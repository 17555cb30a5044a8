/*
 * Each function here reads a loosely typed value through a schema or a lookup with a fallback.
 * Input that doesn't fit gives undefined, an empty list or zero counts instead of an exception, so
 * an unexpected message can't break off a reply.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { ClaudeCodeMessage, RateLimitReport } from '../driver/messages.ts'
import type { StreamPart } from './language-model.ts'

// Translates information about a reply from Claude Code's messages to the model library's terms.

type Finish = Extract<StreamPart, { type: 'finish' }>

const FINISH_REASONS = new Map<string | null | undefined, Finish['finishReason']['unified']>([
  ['end_turn', 'stop'],
  ['stop_sequence', 'stop'],
  ['max_tokens', 'length'],
  ['refusal', 'content-filter'],
])

/**
 * Reasons not in the map, and a missing one, become `other`. Calls of the app's tools don't come
 * through here, since `ReplyReader` names that reason itself.
 */
export const finishReasonOf = (stopReason: string | null | undefined): Finish['finishReason'] => ({
  unified: FINISH_REASONS.get(stopReason) ?? 'other',
  raw: stopReason ?? undefined,
})

const count = z.number().nullish()
const UsageSchema = z.object({
  input_tokens: count,
  cache_read_input_tokens: count,
  cache_creation_input_tokens: count,
  output_tokens: count,
})

export function usageOf(usage: unknown): Finish['usage'] {
  const read = UsageSchema.safeParse(usage).data
  // Missing counts become 0 so that they can be added: 10 uncached, 20 read and 5 written tokens
  // give a total of 35. One count of a wrong type fails the whole parse, and then all three are 0.
  const [noCache, cacheRead, cacheWrite] = [read?.input_tokens, read?.cache_read_input_tokens, read?.cache_creation_input_tokens].map(
    (tokens) => tokens ?? 0,
  )
  return {
    inputTokens: { total: noCache + cacheRead + cacheWrite, noCache, cacheRead, cacheWrite },
    outputTokens: { total: read?.output_tokens ?? undefined, text: undefined, reasoning: undefined },
  }
}

export const rateLimitMetadata = ({ rateLimitType = null, resetsAt = null, status, utilization = null }: RateLimitReport) => ({
  'claude-account': { rateLimit: { rateLimitType, resetsAt, ...(status !== undefined && { status }), utilization } },
})

/** A search that Claude Code ran with its own tool. */
export type WebSearch = { id: string; durationMs?: number; query: string; sources: unknown[]; summary: string }

/**
 * Strings in `results` are pieces of the summary, and objects carry lists of sources.
 * `webSearchOf` separates the two.
 */
const SearchSchema = z.object({
  durationSeconds: z.number().optional(),
  query: z.string(),
  results: z.array(z.union([z.string(), z.object({ content: z.array(z.unknown()) })])),
})
const ResultMessageSchema = z.object({ content: z.array(z.unknown()) })
const ToolResultSchema = z.object({ type: z.literal('tool_result'), tool_use_id: z.string() })

/** The search whose results a message contains. Keeps Claude Code's own id, by which it accepts the search in a later conversation. */
export function webSearchOf(message: ClaudeCodeMessage): WebSearch | undefined {
  if (message.type !== 'user') return undefined
  const search = SearchSchema.safeParse(message.tool_use_result).data
  if (!search) return undefined
  const { durationSeconds, query, results } = search
  return {
    id: toolUseIdsOf(message).at(0) ?? randomUUID(),
    ...(durationSeconds !== undefined && { durationMs: Math.round(durationSeconds * 1000) }),
    query,
    sources: results.flatMap((result) => (typeof result === 'string' ? [] : result.content)),
    summary: results.filter((result) => typeof result === 'string').join('\n\n'),
  }
}

/** The calls whose results a message contains. */
export function toolUseIdsOf(message: Extract<ClaudeCodeMessage, { type: 'user' }>): string[] {
  const blocks = ResultMessageSchema.safeParse(message.message).data?.content ?? []
  // Blocks that aren't tool results, such as text, add nothing to the list.
  return blocks.flatMap((block) => ToolResultSchema.safeParse(block).data?.tool_use_id ?? [])
}
