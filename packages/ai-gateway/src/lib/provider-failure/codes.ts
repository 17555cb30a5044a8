import type { ProviderFailureKind } from './classify-provider-error.ts'

// Machine-readable error codes of providers, our platform and the app's own clients.

/** The account has no credit left, and waiting doesn't help. In lower case. */
export const UNPAID_CODES: ReadonlySet<string> = new Set(['billing_hard_limit_reached', 'insufficient_quota'])

/** The allowance is used up until it is renewed. In lower case. */
export const USAGE_LIMIT_CODES = new Set(['claude_account_usage_limit_exceeded', 'usage_limit_exceeded', 'usage_limit_reached'])

/** A refusal on policy grounds. Lower case. */
export const CONTENT_POLICY_CODES = new Set([
  'content_filter',
  'content_policy_violation',
  'cyber_policy_violation',
  'data_inspection_failed',
  'datainspectionfailed',
  'invalid_prompt',
  'moderation_blocked',
  'responsibleaipolicyviolation',
])

/** The provider couldn't process one of the files. */
export const ONE_FILE_CODES = new Set([
  'claude_account_image_error',
  'empty_image_file',
  'failed_to_download_image',
  'image_content_policy_violation',
  'image_file_not_found',
  'image_file_too_large',
  'image_parse_error',
  'image_too_large',
  'image_too_small',
  'invalid_base64_image',
  'invalid_image',
  'invalid_image_format',
  'invalid_image_mode',
  'invalid_image_url',
  'unsupported_image_media_type',
])

/**
 * Providers encrypt a model's thoughts for one account. This code means that they were sent back from another account. The next attempt
 * leaves them out.
 */
export const SEALED_THOUGHTS_CODE = 'invalid_encrypted_content'

/** The codes with which our own platform refuses requests. */
export const PLATFORM_KIND_BY_CODE = new Map<string, ProviderFailureKind>([
  ['account-suspended', 'auth'],
  ['concurrency-limit', 'rate-limit'],
  ['out-of-credits', 'usage-limit'],
  ['rate-limit', 'rate-limit'],
  ['signed-out', 'auth'],
  ['usage-limit', 'usage-limit'],
])

const codesOf = (kind: ProviderFailureKind, codes: Iterable<string>) => Array.from(codes, (code) => [code, kind] as const)

export const KIND_BY_CODE = new Map<string, ProviderFailureKind>([
  ...codesOf('auth', [
    'API_KEY_INVALID',
    'Arrearage',
    'InvalidApiKey',
    'PERMISSION_DENIED',
    'UNAUTHENTICATED',
    'account_deactivated',
    'authentication_error',
    'billing_error',
    'billing_not_active',
    'invalid_api_key',
    'permission_error',
    'usage_not_included',
  ]),
  ...codesOf('context-overflow', ['claude_account_prompt_too_long', 'context_length_exceeded', 'request_too_large']),
  ...codesOf('rate-limit', [
    'RESOURCE_EXHAUSTED',
    'Throttling',
    'Throttling.AllocationQuota',
    'Throttling.BurstRate',
    'Throttling.RateQuota',
    'Throttling.User',
    'rate_limit_error',
    'rate_limit_exceeded',
    'too_many_requests',
  ]),
  ...codesOf('transient', [
    'DEADLINE_EXCEEDED',
    'RequestTimeOut',
    'UNAVAILABLE',
    'overloaded_error',
    'timeout_error',
    SEALED_THOUGHTS_CODE,
  ]),
  ...codesOf('unsendable-content', ONE_FILE_CODES),
])

/** Trouble at the provider or on the way to it, including the system's codes for a lost connection. In lower case. */
export const SERVER_ERROR_CODES = new Set([
  'api_error',
  'econnrefused',
  'econnreset',
  'epipe',
  'etimedout',
  'internal',
  'internal_error',
  'internal_server_error',
  'internalerror',
  'server_error',
  'server_overloaded',
  'service_unavailable',
  'stream_ended_early',
  'und_err_body_timeout',
  'und_err_connect_timeout',
  'und_err_headers_timeout',
  'und_err_socket',
])

/** The account's plan can't be used in other apps. Account checks read these codes, and so does the notice of a stopped turn. */
export const PLAN_NOT_ELIGIBLE_CODES: ReadonlySet<string> = new Set(['plan_not_eligible', 'usage_not_included'])
