/** Fields that the account's endpoint rejects, although the API of the same name accepts them. */
const UNSUPPORTED_FIELDS = [
  'background',
  'max_output_tokens',
  'max_tool_calls',
  'metadata',
  'previous_response_id',
  'prompt_cache_retention',
  'safety_identifier',
  'service_tier',
  'temperature',
  'top_logprobs',
  'top_p',
  'truncation',
  'user',
]

const isSystemMessage = (item: unknown): item is object =>
  typeof item === 'object' && item !== null && 'role' in item && item.role === 'system' && (!('type' in item) || item.type === 'message')

/** Converts a Responses request to what a ChatGPT account accepts: always streamed, never stored. */
export function rewriteChatGPTAccountResponsesBody(
  given: Record<string, unknown>,
  { sessionId }: { sessionId?: string },
): { body: Record<string, unknown>; streamed: boolean } {
  const body = Object.fromEntries(Object.entries(given).filter(([name]) => !UNSUPPORTED_FIELDS.includes(name)))
  body.store = false
  body.stream = true
  if (sessionId && body.prompt_cache_key === undefined) body.prompt_cache_key = sessionId
  if (Array.isArray(body.input)) {
    body.input = body.input.map((item: unknown) => (isSystemMessage(item) ? { ...item, role: 'developer' } : item))
  }
  return { body, streamed: given.stream === true }
}
