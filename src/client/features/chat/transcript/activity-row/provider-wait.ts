/*
 * Turns a provider's wait into a reason and, after an error, words about the next try. The caller
 * passes the current time, so the countdown moves only when it calls again.
 */
import { isLocalServer, PROVIDER_METADATA } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { isConnectionFailure } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ProviderWait } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { formatClock } from '../time.ts'

/** Says why a provider is holding up a turn, and when the turn will continue. */
export function waitWords({ error, provider, providerName, until }: ProviderWait, now: number): { why: string; next?: string } {
  const metadata = PROVIDER_METADATA.find(({ type }) => type === provider)
  // A name of only spaces counts as none, and the provider's usual name is used.
  const name = providerName?.trim() || metadata?.name
  if (!error) return { why: `Waiting for ${name ?? 'the provider'}` }
  // Zero or less means that the time has come, or that none is known.
  const left = until ? until.getTime() - now : 0
  return {
    why: `${name ?? 'The provider'} ${whatItDoes(error, metadata !== undefined && isLocalServer(metadata.type))}`,
    next: left > 0 ? `trying again in ${formatClock(left + 999)}` : 'trying again',
  }
}

/**
 * The rate limit is checked first, so it wins over whatever the connection check would say.
 */
function whatItDoes(error: MessageError, isOnThisComputer: boolean): string {
  if (error.classification === 'rate-limit') return 'limits requests'
  if (!isConnectionFailure(error)) return 'has a problem'
  return isOnThisComputer ? 'doesn’t answer' : 'can’t be reached'
}
