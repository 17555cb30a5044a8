import { InsufficientScopeError, OAuthError, ProtocolError, SdkHttpError, UnauthorizedError } from '@modelcontextprotocol/client'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { withoutHalfKey } from '../connections/redaction.ts'
import { SignInAgainError } from '../oauth/errors.ts'

type McpFailureReason = 'connect' | 'protocol' | 'unauthorized' | 'forbidden' | 'unapproved'

/** Why an operation on an app's server failed, worded so that the agent can act on it. */
export class McpFailure extends Error {
  override name = 'McpFailure'
  readonly reason: McpFailureReason
  /** The status of the server's answer, if that was the failure. */
  readonly status: number | undefined
  constructor(reason: McpFailureReason, message: string, cause?: unknown) {
    super(message, { cause })
    this.reason = reason
    this.status = cause instanceof SdkHttpError && cause.status > 0 ? cause.status : undefined
  }
}

const PREFIXES: Record<McpFailureReason, string> = {
  connect: 'Could not connect to the MCP server: ',
  forbidden: 'The MCP server refused access (forbidden): ',
  protocol: '',
  unauthorized: 'The MCP server rejected the credential (unauthorized): ',
  unapproved: '',
}
const DATA_LENGTH = 800
/** Some servers return a whole web page as an error. */
const MESSAGE_LENGTH = 2000

export function connectionError(error: unknown, phase: 'connect' | 'protocol', further?: string): McpFailure {
  const status = error instanceof SdkHttpError ? error.status : undefined
  const isRefused = status === 401 || error instanceof UnauthorizedError || error instanceof SignInAgainError
  const isForbidden = status === 403 || error instanceof InsufficientScopeError
  const reason = isRefused ? 'unauthorized' : isForbidden ? 'forbidden' : phase
  return new McpFailure(reason, `${PREFIXES[reason]}${describeMcpFailure(error)}${further ? `\n${further}` : ''}`, error)
}

export function describeMcpFailure(error: unknown): string {
  const whole = describeMcpFailureWhole(error)
  return whole.length > MESSAGE_LENGTH ? `${startOf(whole, MESSAGE_LENGTH)}…` : whole
}

const startOf = (text: string, length: number) => (text.length > length ? withoutHalfKey(startOfText(text, length)) : text)

function describeMcpFailureWhole(error: unknown): string {
  if (error instanceof SdkHttpError) return error.status > 0 ? `HTTP ${error.status}: ${error.message}` : error.message
  if (error instanceof OAuthError) return `OAuth ${error.code}${error.message ? `: ${error.message}` : ''}`
  if (error instanceof ProtocolError && error.data !== undefined)
    return `${error.message} ${startOf(JSON.stringify(error.data) ?? '', DATA_LENGTH)}`
  if (!(error instanceof Error)) return String(error)
  // If a request never arrived, the message of `fetch` says only that it failed. The cause says why.
  return error.cause instanceof Error && error.message === 'fetch failed' ? error.cause.message || error.message : error.message
}
