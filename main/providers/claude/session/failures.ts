/*
 * Translates failures of Claude Code into the AI SDK's APICallError in two steps.
 * resultFailureKind reduces a result to a named kind, from its terminal reason or else its HTTP
 * status. planError looks that kind up to choose the status, the error type and whether a retry
 * makes sense. A kind that isn't in the table becomes a 500 that isn't retried.
 */
import { refusesCredentials } from '@tesselwick/ai-gateway/lib/provider-failure/refusals.ts'
import { APICallError } from 'ai'
import type { ClaudeCodeResult, RateLimitReport } from '../driver/messages.ts'

type Failure = { status: number; type: string; isRetryable: boolean }
const UNKNOWN: Failure = { status: 500, type: 'api_error', isRetryable: false }
const REFUSED_SIGN_IN: Failure = { status: 401, type: 'authentication_error', isRetryable: false }
/** Signing in again wouldn't help. The message says what the account lacks. */
const REFUSED_ACCOUNT: Failure = { status: 403, type: 'permission_error', isRetryable: false }
const INVALID: Failure = { status: 400, type: 'invalid_request_error', isRetryable: false }
/** Trying again doesn't help if the plan is used up. */
const USED_UP: Failure = { status: 429, type: 'claude_account_usage_limit_exceeded', isRetryable: false }

/** By the kind that Claude Code names, or that is derived from its result. */
const FAILURES = new Map<string, Failure>([
  ['authentication_failed', REFUSED_SIGN_IN],
  ['cloud_credential_error', REFUSED_SIGN_IN],
  ['account_refused', REFUSED_ACCOUNT],
  ['oauth_org_not_allowed', REFUSED_ACCOUNT],
  ['account_on_hold', REFUSED_ACCOUNT],
  ['verification_required', REFUSED_ACCOUNT],
  ['billing_error', REFUSED_ACCOUNT],
  ['rate_limit', { status: 429, type: 'rate_limit_error', isRetryable: true }],
  ['overloaded', { status: 529, type: 'overloaded_error', isRetryable: true }],
  ['server_error', { status: 502, type: 'api_error', isRetryable: true }],
  ['invalid_request', INVALID],
  ['model_not_found', INVALID],
  ['prompt_too_long', { status: 400, type: 'claude_account_prompt_too_long', isRetryable: false }],
  ['image_error', { status: 400, type: 'claude_account_image_error', isRetryable: false }],
])

/** Converts a failure of Claude Code to a provider's API error, so that it is reported and retried like any other. */
export function planError(kind: string, message: string, rateLimit: RateLimitReport | undefined): APICallError {
  // A rate limit counts as a used-up plan only if the report says rejected. Otherwise it keeps the
  // retryable entry from the table.
  const isUsedUp = kind === 'rate_limit' && rateLimit?.status === 'rejected'
  const { isRetryable, status, type } = isUsedUp ? USED_UP : (FAILURES.get(kind) ?? UNKNOWN)
  // An empty message falls back to the kind, so that the error still has words.
  const words = message || kind
  const resetsAt = isUsedUp ? rateLimit.resetsAt : undefined
  return new APICallError({
    message: words,
    url: 'claude-account://',
    requestBodyValues: undefined,
    statusCode: status,
    isRetryable,
    responseBody: JSON.stringify({ error: { message: words, type, ...(typeof resetsAt === 'number' && { resets_at: resetsAt }) } }),
  })
}

/**
 * Reasons that aren't listed here are judged by the status instead.
 */
const BY_TERMINAL_REASON = new Map([
  ['prompt_too_long', 'prompt_too_long'],
  ['rapid_refill_breaker', 'prompt_too_long'],
  ['image_error', 'image_error'],
  ['budget_exhausted', 'invalid_request'],
  ['malformed_tool_use_exhausted', 'invalid_request'],
  ['structured_output_retry_exhausted', 'invalid_request'],
  ['tool_deferred_unavailable', 'invalid_request'],
])

export function resultFailureKind({
  api_error_status,
  subtype,
  terminal_reason,
}: Pick<ClaudeCodeResult, 'api_error_status' | 'subtype' | 'terminal_reason'>): string {
  // A result can fail and still have the subtype success, and only then is its status used. For
  // other subtypes it is ignored, so a 503 with error_during_execution ends up as unknown.
  const status = subtype === 'success' ? api_error_status : undefined
  // This reason is missing from the table because it has two outcomes: a rate limit with 429, and
  // otherwise a prompt that is too long.
  if (terminal_reason === 'blocking_limit') return status === 429 ? 'rate_limit' : 'prompt_too_long'
  return BY_TERMINAL_REASON.get(terminal_reason ?? '') ?? kindOfStatus(status)
}

function kindOfStatus(status: number | null | undefined): string {
  if (!status || status < 400) return 'unknown'
  // 429 and 529 are picked out before the last line, which would sort them as invalid_request and
  // server_error.
  if (status === 429) return 'rate_limit'
  if (status === 529) return 'overloaded'
  if (refusesCredentials({ status })) return 'authentication_failed'
  if (status === 403) return 'account_refused'
  return status >= 500 ? 'server_error' : 'invalid_request'
}
