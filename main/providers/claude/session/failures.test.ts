/*
 * Checks the path from a failed result to the error that callers see. The table feeds results
 * through resultFailureKind and planError and looks at the status, the retry flag and the response
 * body. The last test goes through nextMessage, so the rate limit report has to be remembered
 * until the failure arrives.
 */
import { classifyProviderError } from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import { expect, test } from 'vitest'
import type { RateLimitReport } from '../driver/messages.ts'
import { planError, resultFailureKind } from './failures.ts'
import { nextMessage } from './read-messages.ts'

/**
 * A source that yields these messages in order and then reports its end, with no rate limit known
 * at first.
 */
const from = (...messages: object[]) => {
  const left = messages.values()
  const next = () => Promise.resolve(left.next() as IteratorResult<never, void>)
  return { messages: { next }, rateLimit: undefined as RateLimitReport | undefined, stderr: '' }
}
const limit = { status: 'rejected', resetsAt: 1_800_000_000 }

// An allowed limit leaves a 429 retryable, and a rejected one makes it final. A 503 is reported as
// 502 with the subtype success but as 500 with error_during_execution, because the status counts
// only with success.
test.each([
  [{ subtype: 'success', api_error_status: 429 }, limit, 429, false, 'claude_account_usage_limit_exceeded'],
  [{ subtype: 'success', api_error_status: 429 }, { status: 'allowed' }, 429, true, 'rate_limit_error'],
  [{ subtype: 'success', api_error_status: 529 }, undefined, 529, true, 'overloaded_error'],
  [{ subtype: 'success', api_error_status: 401 }, undefined, 401, false, 'authentication_error'],
  [{ subtype: 'success', api_error_status: 403 }, undefined, 403, false, 'permission_error'],
  [{ subtype: 'success', api_error_status: 503 }, undefined, 502, true, 'api_error'],
  [{ subtype: 'error_during_execution', api_error_status: 503 }, undefined, 500, false, 'api_error'],
  [{ subtype: 'success', terminal_reason: 'blocking_limit' }, undefined, 400, false, 'claude_account_prompt_too_long'],
  [
    { subtype: 'success', terminal_reason: 'blocking_limit', api_error_status: 429 },
    limit,
    429,
    false,
    'claude_account_usage_limit_exceeded',
  ],
  [{ subtype: 'success', terminal_reason: 'image_error', api_error_status: 400 }, undefined, 400, false, 'claude_account_image_error'],
  [{ subtype: 'error_max_turns', terminal_reason: 'budget_exhausted' }, undefined, 400, false, 'invalid_request_error'],
])('the failed result %o is reported as a failure of a provider', (result, rateLimit, statusCode, isRetryable, type) => {
  const error = planError(resultFailureKind(result), 'Words', rateLimit)
  expect(error).toMatchObject({ message: 'Words', statusCode, isRetryable, url: 'claude-account://' })
  // The time of the reset is in the body only when the plan is used up.
  const resets = type === 'claude_account_usage_limit_exceeded' ? { resets_at: limit.resetsAt } : {}
  expect(JSON.parse(error.responseBody ?? '')).toEqual({ error: { message: 'Words', type, ...resets } })
})

test('an exhausted plan is recognised by the report before it', async () => {
  const failed = { type: 'result', subtype: 'success', is_error: true, result: 'You’ve hit your limit', api_error_status: 429 }
  const error: unknown = await nextMessage(from({ type: 'rate_limit_event', rate_limit_info: limit }, failed)).catch(
    (each: unknown) => each,
  )
  expect(error).toMatchObject({ message: 'You’ve hit your limit', isRetryable: false })
  expect(classifyProviderError(error).kind).toBe('usage-limit')
  // Without errors to quote, the subtype serves as the message.
  const bare = from({ type: 'result', subtype: 'error_max_turns', is_error: true })
  await expect(nextMessage(bare)).rejects.toThrow('error_max_turns')
})
