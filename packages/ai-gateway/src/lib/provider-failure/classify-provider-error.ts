import { z } from 'zod'
import {
  CONTENT_POLICY_CODES,
  KIND_BY_CODE,
  ONE_FILE_CODES,
  PLATFORM_KIND_BY_CODE,
  SERVER_ERROR_CODES,
  UNPAID_CODES,
  USAGE_LIMIT_CODES,
} from './codes.ts'
import { gatherEvidence, type FailureEvidence } from './evidence.ts'
import {
  CONTENT_POLICY_PATTERN,
  CONTEXT_OVERFLOW_PATTERNS,
  INVALID_KEY_PATTERN,
  NO_ALLOWANCE_PATTERN,
  NOT_CONTEXT_OVERFLOW_PATTERNS,
  ONE_FILE_PATTERNS,
  SPENT_ALLOWANCE_PATTERN,
  UNSENDABLE_CONTENT_PATTERNS,
} from './patterns.ts'

const ProviderFailureKindSchema = z.enum([
  /** The account's allowance is used up until it is renewed. */
  'usage-limit',
  'content-policy',
  /** The key or account is refused or missing, has no credit, or isn't allowed any requests. */
  'auth',
  /** Throttled: asking again later helps. */
  'rate-limit',
  'context-overflow',
  /** Temporary trouble at the provider. */
  'transient',
  /** A file that can't be decoded or is too large, or more media than allowed. */
  'unsendable-content',
  'unknown',
])
export type ProviderFailureKind = z.infer<typeof ProviderFailureKindSchema>

/** `evidence` says what the decision is based on: a machine-readable code, the status, the message, or nothing. */
type ProviderFailureClass = { kind: ProviderFailureKind; evidence: 'structured' | 'status' | 'prose' | 'none' }

/** Classifies a failed model request by the error that it threw or streamed. */
export function classifyProviderError(error: unknown): ProviderFailureClass {
  return weighEvidence(gatherEvidence(error))
}

/** Trusts the most stable evidence first: a status that settles the matter, then codes, then wording, which may change any day. */
function weighEvidence({ codes, isRetryable, statusCode, text }: FailureEvidence): ProviderFailureClass {
  const lowerCased = codes.map((code) => code.toLowerCase())
  const structured = (kind: ProviderFailureKind) => ({ kind, evidence: 'structured' }) as const
  const status = (kind: ProviderFailureKind) => ({ kind, evidence: 'status' }) as const
  const prose = (kind: ProviderFailureKind) => ({ kind, evidence: 'prose' }) as const
  const says = (patterns: readonly RegExp[]) => patterns.some((pattern) => pattern.test(text))

  if (lowerCased.some((code) => USAGE_LIMIT_CODES.has(code))) return structured('usage-limit')
  if (lowerCased.some((code) => UNPAID_CODES.has(code))) return structured('auth')
  const blamesOneFile = codes.some((code) => ONE_FILE_CODES.has(code))
  if (!blamesOneFile && lowerCased.some((code) => CONTENT_POLICY_CODES.has(code))) return structured('content-policy')
  const platformKind = firstKind(codes, PLATFORM_KIND_BY_CODE)
  if (platformKind) return structured(platformKind)

  if (statusCode === 401 || statusCode === 402 || statusCode === 403) return status('auth')
  if (statusCode === 429) {
    if (says([NO_ALLOWANCE_PATTERN])) return prose('auth')
    return says([SPENT_ALLOWANCE_PATTERN]) ? prose('usage-limit') : status('rate-limit')
  }
  if (statusCode === 413) return status('context-overflow')

  const codeKind = firstKind(codes, KIND_BY_CODE)
  if (codeKind) return structured(codeKind)
  const isServerSide = statusCode === undefined || statusCode >= 500
  // Local servers also report a server error when a model doesn't accept pictures.
  if (isServerSide && !says(UNSENDABLE_CONTENT_PATTERNS) && lowerCased.some((code) => SERVER_ERROR_CODES.has(code)))
    return structured('transient')

  if (statusCode === 400 && says([INVALID_KEY_PATTERN])) return prose('auth')
  if (says([CONTENT_POLICY_PATTERN])) return prose('content-policy')
  if (says(UNSENDABLE_CONTENT_PATTERNS)) return prose('unsendable-content')
  if (!says(NOT_CONTEXT_OVERFLOW_PATTERNS) && says(CONTEXT_OVERFLOW_PATTERNS)) return prose('context-overflow')
  return isRetryable ? status('transient') : { kind: 'unknown', evidence: 'none' }
}

function firstKind(codes: readonly string[], kinds: ReadonlyMap<string, ProviderFailureKind>) {
  const known = codes.find((code) => kinds.has(code))
  return known === undefined ? undefined : kinds.get(known)
}

/** Whether a refusal blames a single file, and not the request's media in total or the account. */
export function refusesOneFile(error: unknown): boolean {
  const evidence = gatherEvidence(error)
  if (weighEvidence(evidence).kind !== 'unsendable-content') return false
  const known = evidence.codes.find((code) => KIND_BY_CODE.has(code))
  return known === undefined ? ONE_FILE_PATTERNS.some((pattern) => pattern.test(evidence.text)) : ONE_FILE_CODES.has(known)
}
