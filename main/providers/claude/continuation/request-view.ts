import { createHash } from 'node:crypto'
import type { Prompt, PromptMessage } from '../session/prompt.ts'

type ProviderOptions = NonNullable<PromptMessage['providerOptions']>

/** Tells that a message is meant for the one request that it comes with. Other providers read nothing in it. */
export const TRANSIENT: ProviderOptions = { tesselwick: { transient: true } }

/** What a step plans from: the messages of its request after the leading system messages. */
export type RequestView = {
  /** The messages that the conversation keeps. */
  kept: readonly PromptMessage[]
  /** A fingerprint for each of them. */
  keptPrints: readonly string[]
  /** The messages marked `TRANSIENT`. */
  transient: readonly PromptMessage[]
}

export function requestView(rest: Prompt): RequestView {
  const kept = rest.filter((message) => !isTransient(message))
  return { kept, keptPrints: kept.map(fingerprintOf), transient: rest.filter(isTransient) }
}

const isTransient = ({ providerOptions }: PromptMessage) => providerOptions?.tesselwick?.transient === true

/** A message that is on the user's side. */
export function isSaid({ role }: PromptMessage): boolean {
  return role === 'user' || role === 'system'
}

/**
 * The same for two messages that say the same, whatever else providers are told with them: where a cache may begin moves from
 * request to request.
 */
export function fingerprintOf({ role, content }: PromptMessage): string {
  const hash = createHash('sha256')
  const told = JSON.stringify([role, content], (key: string, value: unknown) => {
    if (key === 'providerOptions') return undefined
    if (!(value instanceof Uint8Array)) return value
    hash.update(value)
    return value.length
  })
  return hash.update(told).digest('base64url')
}
