import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { baseURLWithDefault, lacksKey, publicAddress, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata, isLocalServer } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { fail } from '@tesselwick/shared/result.ts'
import { UnsendableKeyError } from '../proxy/headers.ts'
import { UnreachableError } from '../proxy/send-to-provider.ts'

/** The field of the connection form that a refusal is about. */
export type ConnectionField = 'apiKey' | 'baseURL' | 'displayName'

/** What keeps a connection from working and what helps, in complete sentences for the person. */
type ConnectionProblem = { field?: ConnectionField; why: string }

/** Explains a failed request to a connection's provider, with what the person can do about it. */
export function connectionProblem(error: unknown, config: Pick<AIProviderConfig, 'apiKey' | 'baseURL' | 'type'>): ConnectionProblem {
  const name = config.type === 'openai-compatible' ? 'The server' : getProviderMetadata(config.type).name
  if (lacksKey(config)) return { field: 'apiKey', why: `The key is missing. Paste your ${name} key.` }
  const address = publicAddress(baseURLWithDefault(config))
  const isLocal = isLocalServer(config.type)
  const { between, code, isKeyUnsendable, isLate, isUnreached, status } = readFailure(error)
  const atAddress = (why: string): ConnectionProblem => ({ field: 'baseURL', why })

  if (isKeyUnsendable) {
    return {
      field: 'apiKey',
      why: 'The key has a character that no key can have, such as the dots that hide one. Copy the whole key again.',
    }
  }
  if (status === 401 || status === 403) {
    return isLocal
      ? atAddress(`The server at ${address} asks for a key. Add it as “OpenAI-compatible” instead.`)
      : { field: 'apiKey', why: `${name} doesn’t accept the key. Copy the whole key again, or make a new one.` }
  }
  if (status === 402) return { why: 'Your account has run out of credit. Add some, then try again.' }
  if (status === 429) return { why: `This account has sent ${name} too many requests. Wait a moment, then try again.` }
  if (status !== undefined && status >= 500) return { why: `${name} is having problems right now. Try again later.` }
  if (between) return { why: between }
  if (isLate) return { why: `${name} didn’t answer in time. Try again in a moment.` }

  if (isUnreached) {
    const isHere = /^https?:\/\/(localhost|127\.|\[::1\])/i.test(address)
    if (OFFLINE.has(code) && !isHere) return { why: 'This computer is offline. Connect it to the internet, then try again.' }
    // The default address is correct, so the problem is the network.
    if (!isLocal && !config.baseURL) return { why: `${name} can’t be reached. Check your internet connection, then try again.` }
    if (code === 'ENOTFOUND') return atAddress(`There’s no server at ${address}. Check the base URL.`)
    return atAddress(`Nothing responds at ${address}. Start the server there, or check the base URL.`)
  }
  if (!isLocal && !config.baseURL) return { field: 'apiKey', why: `${name} rejected the request. Copy the whole key again.` }
  return atAddress(`The server at ${address} has no models. Check the base URL.`)
}

/** A failed check of a connection. `field` is set if changing that field helps. */
export type FailedCheck = InstanceType<typeof TypedError.VerificationFailed> & { field?: ConnectionField }

export const refuse = (message: string, { cause, field }: { cause?: unknown; field?: ConnectionField } = {}) =>
  fail<FailedCheck>(Object.assign(new TypedError.VerificationFailed(message, { cause }), { field }))

/** Adds the cause and what helps to the error message. */
export function refuseFor(config: AIProviderConfig, errorMessage: string, cause?: unknown) {
  const { field, why } = connectionProblem(cause, config)
  return refuse(`${errorMessage}. ${why}`, { cause, field })
}

const OFFLINE: ReadonlySet<string | undefined> = new Set(['EAI_AGAIN', 'ENETDOWN', 'ENETUNREACH'])
const LATE: ReadonlySet<string | undefined> = new Set(['ETIMEDOUT', 'UND_ERR_CONNECT_TIMEOUT'])

/** `between` says how the network is in between. */
type Failure = {
  between?: string | undefined
  code?: string
  isKeyUnsendable?: boolean
  isLate?: boolean
  isUnreached?: boolean
  status?: number
}

/** The provider's status if it answered, or else the network error. */
function readFailure(error: unknown): Failure {
  for (let at = error; at instanceof Error; at = at.cause) {
    if (at instanceof TypedError.Fetch && at.status !== undefined) return { status: at.status }
    if (at instanceof UnsendableKeyError) return { isKeyUnsendable: true }
    if (at.name === 'TimeoutError') return { isLate: true }
    if (at instanceof UnreachableError) {
      const { code } = at.cause as NodeJS.ErrnoException
      return { between: at.why, ...(LATE.has(code) ? { isLate: true } : { code, isUnreached: true }) }
    }
  }
  return {}
}
