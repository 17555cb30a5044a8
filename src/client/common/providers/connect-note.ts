import type { ConnectOutcome, ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { CONNECT_NAMES } from './connect-providers.ts'
import { momentOf, untilPhrase } from './when-phrase.ts'

// What a chat says about the account that it runs on. These texts are part of the window's start; all others load when an account is
// connected.

/** The text above the reply box. Only covers outcomes that can end a turn. */
export function connectNote(
  outcome: ConnectOutcome,
  provider: ConnectProvider,
  { now = new Date() }: { now?: Date } = {},
): string | undefined {
  switch (outcome.kind) {
    case 'no-plan':
      return `${noPlanTitle(CONNECT_NAMES[provider])}.`
    case 'out-of-usage':
      return outOfUsageLine(provider, outcome.resetsAt, now)
    case 'signed-out':
      return `You’re signed out of ${CONNECT_NAMES[provider]}.`
    default:
      return undefined
  }
}

export const noPlanTitle = (name: string): string => `Your ${name} account doesn’t have a paid plan`

/** Returns a sentence such as "Your Claude plan is out of usage until tomorrow at 9:00 AM." */
export function outOfUsageLine(provider: ConnectProvider, resetsAt: string | undefined, now: Date): string {
  const resets = momentOf(resetsAt)
  return `Your ${CONNECT_NAMES[provider]} plan is out of usage ${resets ? `until ${untilPhrase(resets, now)}` : 'for now'}.`
}
