import { z } from 'zod'

// What Claude Code writes, limited to what the app reads. All other fields are passed through unread.

const replyMessage = z.looseObject({
  content: z.array(z.looseObject({ type: z.string() })).default([]),
  id: z.string().optional(),
  model: z.string().optional(),
  stop_reason: z.string().nullish(),
  usage: z.looseObject({}).nullish(),
})
/** Comes in addition to the conversation, so an unexpected format must not end that. */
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
  /** A complete reply message. If it failed, `error` names the kind of failure. */
  z.object({
    type: z.literal('assistant'),
    message: replyMessage,
    error: z.string().nullish(),
    parent_tool_use_id: z.string().nullish(),
    uuid: z.string().optional(),
  }),
  /** A piece of a streamed reply, in the Messages API's format. */
  z.object({
    type: z.literal('stream_event'),
    event: z.looseObject({ type: z.string() }),
    parent_tool_use_id: z.string().nullish(),
    uuid: z.string().optional(),
  }),
  /** The result of a tool. `tool_use_result` is in the tool's own format. */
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
/** How much of the plan is left, according to the last report. */
export type RateLimitReport = z.output<typeof rateLimit>
