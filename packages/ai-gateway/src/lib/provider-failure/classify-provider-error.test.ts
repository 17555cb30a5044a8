/*
 * Checks how a failed provider request is sorted into a kind, together with the evidence that
 * decided it: a structured code, the status, the wording, or none. Errors are built in the shapes
 * in which they may arrive, such as a response with a body, an event within a reply, a cut
 * connection or a wrapper around several attempts. The remaining tests cover the order in which
 * codes are collected from a body, and whether a refusal concerns a single file.
 */
import { expect, test } from 'vitest'
import { classifyProviderError, refusesOneFile } from './classify-provider-error.ts'
import { providerErrorCodes, structuredCodes } from './evidence.ts'

/** A provider's error response, as the model clients throw it. */
function refused(statusCode: number | undefined, body: unknown, message = 'Request failed') {
  // A string is passed on untouched, so that bodies which aren't JSON, such as `<html>` or an
  // empty one, can be tested too.
  const responseBody = typeof body === 'string' ? body : JSON.stringify(body)
  // No status means that no response came, which counts as worth retrying, like 408, 409, 429 and
  // the 5xx range.
  const isRetryable = statusCode === undefined || [408, 409, 429].includes(statusCode) || statusCode >= 500
  // The message is neutral unless a test gives one, so the verdict has to come from the status or
  // the body.
  return Object.assign(new Error(message), { statusCode, responseBody, isRetryable })
}
/**
 * A body with wording alone and no code, for the cases where prose or the status must decide.
 */
const says = (message: string) => ({ error: { message } })

// Each row has a name, an error, the expected kind and the expected evidence. Several rows share a
// status to show what outranks it. Among the 429s, `insufficient_quota` gives auth by its code and
// "limit: 0" gives auth by its wording, while "Please retry in 20s" stays a rate limit by status.
// A 500 about image input is unsendable content, not a passing fault. The row about `max_tokens`
// guards against a loose match: it mentions the context window, yet the prompt isn't what is too
// long.
test.each<[string, unknown, string, string]>([
  ['a spent allowance before its status', refused(429, { error: { type: 'usage_limit_reached' } }), 'usage-limit', 'structured'],
  ['an account without credit', refused(429, { error: { code: 'insufficient_quota' } }), 'auth', 'structured'],
  [
    'a plan spent, as the Claude program tells',
    refused(429, { error: { type: 'claude_account_usage_limit_exceeded' } }),
    'usage-limit',
    'structured',
  ],
  [
    'an account without credit, told as the reply begins',
    refused(429, { type: 'response.failed', response: { error: { code: 'insufficient_quota' } } }),
    'auth',
    'structured',
  ],
  ['a wrong key in a list of one', refused(400, [{ error: { details: [{ reason: 'API_KEY_INVALID' }] } }]), 'auth', 'structured'],
  ['a throttled key', refused(429, says('Rate limit reached for gpt-5.4')), 'rate-limit', 'status'],
  [
    'a free plan without the model',
    refused(429, says('Quota exceeded for metric: requests, limit: 0, model: gemini-3-pro')),
    'auth',
    'prose',
  ],
  ['a quota that frees up soon', refused(429, says('You exceeded your current quota. Please retry in 20s.')), 'rate-limit', 'status'],
  ['a spent credit', refused(429, says('You have insufficient credits')), 'usage-limit', 'prose'],
  ['a body too large', refused(413, '<html>'), 'context-overflow', 'status'],
  ['a wrong key told as a bad request', refused(400, says('API key not valid. Please pass a valid API key.')), 'auth', 'prose'],
  [
    "a wrong key by Google's reason",
    refused(400, { error: { code: 400, status: 'INVALID_ARGUMENT', details: [{ reason: 'API_KEY_INVALID' }] } }),
    'auth',
    'structured',
  ],
  ['a refused key', refused(401, ''), 'auth', 'status'],
  [
    'a policy refusal inside Azure',
    refused(400, { error: { code: 'x', innererror: { code: 'ResponsibleAIPolicyViolation' } } }),
    'content-policy',
    'structured',
  ],
  [
    'a prompt too long',
    refused(400, {
      type: 'error',
      error: { type: 'invalid_request_error', message: 'prompt is too long: 210000 tokens > 200000 maximum' },
    }),
    'context-overflow',
    'prose',
  ],
  ["a limit on the answer's length", refused(400, says('max_tokens is too large for this context window')), 'unknown', 'none'],
  ['an image that cannot be read', refused(400, says('Could not process image')), 'unsendable-content', 'prose'],
  [
    'a model on this computer that takes no images',
    refused(500, { error: { type: 'server_error', message: 'image input is not supported - hint: you may need the mmproj' } }),
    'unsendable-content',
    'prose',
  ],
  ['an unwell provider', refused(503, 'upstream connect error'), 'transient', 'status'],
  ['a bad request without reason', refused(400, says('Bad request')), 'unknown', 'none'],
  ['thoughts of another account', refused(400, { error: { code: 'invalid_encrypted_content' } }), 'transient', 'structured'],
  ['an error in the middle of a reply', { type: 'overloaded_error', message: 'Overloaded' }, 'transient', 'structured'],
  ['an event that holds its error', { type: 'error', error: { code: 'context_length_exceeded' } }, 'context-overflow', 'structured'],
  [
    'a cut connection',
    new TypeError('terminated', { cause: Object.assign(new Error('other side closed'), { code: 'UND_ERR_SOCKET' }) }),
    'transient',
    'structured',
  ],
  ['the last of several attempts', Object.assign(new Error('Failed after 3 attempts'), { lastError: refused(401, '') }), 'auth', 'status'],
  ['a model list refused', Object.assign(new Error('Failed to fetch'), { status: 401 }), 'auth', 'status'],
  ['an unreachable server', refused(undefined, ''), 'transient', 'status'],
  ['anything else', undefined, 'unknown', 'none'],
])('%s', (_, error, kind, evidence) => expect(classifyProviderError(error)).toEqual({ kind, evidence }))

// The order matters because a body may carry several codes that point to different kinds.
test('error codes are sorted by how reliable they are', () => {
  // The letters mark the expected order of the codes inside `error`. The outer `type` comes third,
  // after the inner code and type, and the outer `code` comes last. The detail without a reason
  // adds nothing.
  const body = {
    type: 'error',
    code: 'Throttling',
    error: {
      code: 'a',
      type: 'b',
      status: 'c',
      details: [{ reason: 'd' }, { other: 1 }, { reason: 'e' }],
      innererror: { code: 'f' },
      metadata: { error_type: 'g' },
      error_type: 'h',
    },
  }
  expect(structuredCodes(JSON.stringify(body))).toEqual(['a', 'b', 'error', 'c', 'd', 'e', 'f', 'g', 'h', 'Throttling'])
  // A body that isn't JSON, is missing or holds only null gives an empty list instead of throwing.
  expect([structuredCodes('<html>'), structuredCodes(undefined), structuredCodes('null')]).toEqual([[], [], []])
  // Here the codes are read from a thrown error, which carries its body as text.
  expect(providerErrorCodes(refused(403, { error: { code: 'usage_not_included' } }))).toEqual(['usage_not_included'])
})

test('the refusal of one file is distinguished from a refusal of all media', () => {
  // The two codes disagree: `code` blames the image and `type` the content policy. The image has
  // to win, or the refusal would not be traced to one file.
  const both = { error: { code: 'invalid_image', type: 'content_policy_violation' } }
  expect(classifyProviderError(refused(400, both)).kind).toBe('unsendable-content')
  expect(refusesOneFile(refused(400, both))).toBe(true)
  // The size limit applies to one image, so leaving out that image can help.
  expect(refusesOneFile(refused(400, says('image exceeds 5 MB maximum: 6000000 bytes')))).toBe(true)
  // This limit is on the number of images, so no single file is to blame.
  expect(refusesOneFile(refused(400, says('Too many images in request')))).toBe(false)
  // The wording is the same as in a real image refusal, but a 401 is about the key, so the text
  // must not count.
  expect(refusesOneFile(refused(401, says('Could not process image')))).toBe(false)
})
