import { z } from 'zod'

// What Claude Code writes, as far as the app reads it. Whatever else a message holds passes through unread.

const replyMessage = z.looseObject({
  content: z.array(z.looseObject({ type: z.string() })).default([]),
  id: z.string().optional(),
  model: z.string().optional(),
  stop_reason: z.string().nullish(),
  usage: z.looseObject({}).nullish(),
})
/** Told beside the conversation: one that is worded otherwise must not end it. */
const rateLimit = z
  .object({
    status: z.string().optional().catch(undefined),
    rateLimitType: z.string().nullish().catch(undefined),
    resetsAt: z.number().nullish().catch(undefined),
    utilization: z.number().nullish().catch(undefined),
  })
  .catch({})

export const ClaudeCodeMessageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('system'), subtype: z.string(), claude_code_version: z.string().optional() }),
  /** A whole reply message; of a failed one `error` names the kind of failure. */
  z.object({
    type: z.literal('assistant'),
    message: replyMessage,
    error: z.string().nullish(),
    parent_tool_use_id: z.string().nullish(),
    uuid: z.string().optional(),
  }),
  /** A piece of a reply that streams, as the Messages API words it. */
  z.object({
    type: z.literal('stream_event'),
    event: z.looseObject({ type: z.string() }),
    parent_tool_use_id: z.string().nullish(),
    uuid: z.string().optional(),
  }),
  /** What came of a tool: `tool_use_result` is the tool's own form of it. */
  z.object({
    type: z.literal('user'),
    message: z.unknown().optional(),
    tool_use_result: z.unknown().optional(),
    parent_tool_use_id: z.string().nullish(),
    uuid: z.string().optional(),
  }),
  z.object({ type: z.literal('rate_limit_event'), rate_limit_info: rateLimit }),
  /** The end of a turn. */
  z.object({
    type: z.literal('result'),
    subtype: z.string(),
    is_error: z.boolean().default(false),
    result: z.string().optional(),
    errors: z.array(z.string()).optional(),
    num_turns: z.number().optional(),
    terminal_reason: z.string().nullish(),
    api_error_status: z.number().nullish(),
    stop_reason: z.string().nullish(),
    usage: z.looseObject({}).nullish(),
    modelUsage: z
      .record(z.string(), z.looseObject({ contextWindow: z.number().optional() }))
      .nullish()
      .catch(undefined),
  }),
])

export type ClaudeCodeMessage = z.output<typeof ClaudeCodeMessageSchema>
export type ClaudeCodeResult = Extract<ClaudeCodeMessage, { type: 'result' }>
/** How much of the plan is left, as last reported. */
export type RateLimitReport = z.output<typeof rateLimit>
