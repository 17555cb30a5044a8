import { PLAN_NOT_ELIGIBLE_CODES, UNPAID_CODES } from '@tesselwick/ai-gateway/lib/provider-failure/codes.ts'
import type { MessageMetadata } from '@tesselwick/workspace/lib/session-message/message.ts'
import { errorInBody } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { connectNote, outOfUsageLine } from './connect-note.ts'
import { CONNECT_NAMES, connectProviderOf, isSignInAccountType, type SignInAccountType } from './connect-providers.ts'

/** Why a turn on the person's own account couldn't continue. */
type PlanAccountStop =
  | { kind: 'not-eligible'; provider: SignInAccountType }
  | { kind: 'usage-limit'; provider: SignInAccountType; resetsAt?: Date }

type Reply = { id: string; role: string; metadata: Pick<MessageMetadata, 'aiGatewayModel' | 'createdAt' | 'error' | 'providerAsked'> }

/** Returns why a reply stopped, if the reason was its account. */
export function planAccountStop({ metadata }: Pick<Reply, 'metadata'>): PlanAccountStop | undefined {
  const { aiGatewayModel, createdAt, error, providerAsked } = metadata
  const provider = aiGatewayModel?.params?.provider ?? providerAsked
  if (!error || !isSignInAccountType(provider)) return undefined
  const body = errorInBody(error) as Record<'code' | 'resets_at' | 'resets_in_seconds' | 'type', unknown>
  const code = body.code ?? body.type
  const isRefused = typeof code === 'string' && PLAN_NOT_ELIGIBLE_CODES.has(code)
  // A plan has no credit to run out of: its allowance is renewed.
  const isSpent = error.classification === 'usage-limit' || (typeof code === 'string' && UNPAID_CODES.has(code))
  // This is how xAI answers an account without a subscription.
  const isUnpaid =
    !isSpent && provider === 'grok-account' && error.classification === 'auth' && error.kind === 'api-call' && error.statusCode === 429
  if (isRefused || isUnpaid) return { kind: 'not-eligible', provider }
  if (!isSpent) return undefined
  const resetsAt = resetOf(body, createdAt)
  return { kind: 'usage-limit', provider, ...(resetsAt && { resetsAt }) }
}

function resetOf({ resets_at: at, resets_in_seconds: inSeconds }: Record<string, unknown>, createdAt: Date): Date | undefined {
  const moment =
    typeof at === 'number' ? new Date(at * 1000) : new Date(typeof inSeconds === 'number' ? createdAt.getTime() + inSeconds * 1000 : NaN)
  return Number.isNaN(moment.getTime()) ? undefined : moment
}

/** Returns why a chat is stopped. The next message of the person clears this. */
export function lastPlanAccountStop({
  isAgentRunning,
  messages,
}: {
  isAgentRunning: boolean
  messages: readonly Reply[]
}): (PlanAccountStop & { messageId: string }) | undefined {
  if (isAgentRunning) return undefined
  const last = messages.findLast(({ role }) => role === 'assistant' || role === 'user')
  const stop = last?.role === 'assistant' ? planAccountStop(last) : undefined
  return last && stop && { ...stop, messageId: last.id }
}

/** The text above the reply box at the current time. Empty if there is nothing to say. */
export function planAccountNoteText(stop: PlanAccountStop, now: Date): string {
  const provider = connectProviderOf(stop.provider)
  if (stop.kind === 'not-eligible') return connectNote({ kind: 'no-plan' }, provider) ?? ''
  if (stop.resetsAt && stop.resetsAt <= now) return `Your ${CONNECT_NAMES[provider]} usage limit has reset.`
  return connectNote({ kind: 'out-of-usage', ...(stop.resetsAt && { resetsAt: stop.resetsAt.toISOString() }) }, provider, { now }) ?? ''
}

/** The line at the end of the stopped turn in the transcript. It refers to the time of the stop, so that it stays true. */
export function planAccountStopLine(stop: PlanAccountStop, stoppedAt: Date): string {
  const provider = connectProviderOf(stop.provider)
  const name = CONNECT_NAMES[provider]
  if (stop.kind === 'not-eligible') {
    return stop.provider === 'grok-account'
      ? 'I couldn’t start on this. Grok says this account doesn’t have an eligible paid plan.'
      : `I couldn’t start on this. ${name} says this account can’t be used in other apps without a paid plan.`
  }
  if (!stop.resetsAt && stop.provider === 'chatgpt-account') return `I had to stop here. You’ve reached your ${name} usage limit.`
  return `I had to stop here. ${outOfUsageLine(provider, stop.resetsAt?.toISOString(), stoppedAt)}`
}
