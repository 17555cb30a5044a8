import type { OAuthClientProvider, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import type { SignInPlace } from '../../../src/shared/apps/listed-app.ts'
import type { AppOAuthStore } from '../../base/apps-config.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { readConnection, recordConnection } from '../connections/standing.ts'
import { appEventOf } from '../guides/app-event.ts'
import { appChanged } from '../stores/app-changed.ts'

/** Long enough for a person who looks for a second factor, or has to make an account first. */
const PENDING_FLOW_TTL_MS = 30 * 60_000

type Begun = {
  slug: string
  /** The sign-in's own: its state and its verifier end with it. */
  store: AppOAuthStore
  opensIn: SignInPlace
  /** The person let go of the app or of all its sign-ins: also one that is being completed changes nothing from then on. */
  givenUp: AbortSignal
}
/** A sign-in whose page is open, until the browser comes back. */
export type PendingFlow = Begun &
  (
    | { kind: 'api'; redeem: (code: string) => Promise<void> }
    | { kind: 'mcp'; url: string; provider: OAuthClientProvider; transport: StreamableHTTPClientTransport }
  )
export type ApiFlow = Extract<PendingFlow, { kind: 'api' }>
export type McpFlow = Extract<PendingFlow, { kind: 'mcp' }>

type Parked = { flow: PendingFlow; expiresAt: number; lapses: NodeJS.Timeout }

const parked = new Map<string, Parked>()
/** The newest sign-in of each app that was begun: one that is still finding its page when another begins never opens it. */
const newest = new Map<string, AbortController>()
/** Grows with each sign-in of an app that begins, and as all of them are given up. */
const turns = new Map<string, number>()

/** Which turn of an app's sign-ins it is: a window that waits for an earlier one waits in vain. */
export const signInTurn = (slug: string): number => turns.get(slug) ?? 0

/** A new sign-in of an app takes the place of the one before, also of one whose page has yet to open. */
export function beginSignInOf(slug: string, own: AbortController): { isNewest: () => boolean } {
  cancelOpenSignInsOf(slug)
  newest.set(slug, own)
  return { isNewest: () => newest.get(slug) === own }
}

export function parkFlow(state: string, flow: PendingFlow, now: number): void {
  const lapses = setTimeout(() => void lapse(state).catch(captureFor('apps')), PENDING_FLOW_TTL_MS).unref()
  parked.set(state, { flow, expiresAt: now + PENDING_FLOW_TTL_MS, lapses })
  // A window that waits for the one before hears that this one took its place.
  appChanged(flow.slug)
}

/** Takes the flow out: whoever comes with the same state later finds none. One whose time is up has lapsed, though the computer slept. */
export function forgetFlow(state: string): PendingFlow | undefined {
  const found = parked.get(state)
  if (!found) return undefined
  if (found.expiresAt <= Date.now()) {
    void lapse(state).catch(captureFor('apps'))
    return undefined
  }
  return take(state)
}

function take(state: string): PendingFlow | undefined {
  const found = parked.get(state)
  parked.delete(state)
  clearTimeout(found?.lapses)
  return found?.flow
}

/** Ends this one sign-in. A newer one of the same app, perhaps another window's, goes on. */
export function cancelFlow(state: string): void {
  const flow = take(state)
  if (flow) void closeFlow(flow)
}

/** Ends every sign-in of an app that is under way, also one whose browser has come back. */
export function cancelSignInsOf(slug: string): void {
  newest.get(slug)?.abort()
  newest.delete(slug)
  cancelOpenSignInsOf(slug)
}

function cancelOpenSignInsOf(slug: string): void {
  turns.set(slug, signInTurn(slug) + 1)
  for (const [state, { flow }] of parked) if (flow.slug === slug) cancelFlow(state)
}

export async function closeFlow(flow: PendingFlow): Promise<void> {
  flow.store.clearTransient(flow.slug)
  // The sign-in is over either way.
  if (flow.kind === 'mcp') await flow.transport.close().catch(() => {})
}

/** Nobody finished the sign-in. The windows and the chats that wait for the app hear of it, and offer another way or another try. */
export async function lapse(state: string): Promise<void> {
  const flow = take(state)
  if (!flow) return
  await closeFlow(flow)
  if (readConnection(flow.slug)?.status === 'connected') return
  const error = 'The sign-in page was left open without finishing, and the sign-in lapsed.'
  recordConnection(flow.slug, { status: 'needs-sign-in', ended: 'expired', error })
  appChanged(flow.slug, await appEventOf(flow.slug, { event: 'failed', ended: 'expired', detail: error }))
}
