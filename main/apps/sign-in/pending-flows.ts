import type { OAuthClientProvider, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import type { SignInPlace } from '../../../src/shared/apps/listed-app.ts'
import type { AppOAuthStore } from '../../base/apps-config.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { readConnection, recordConnection } from '../connections/standing.ts'
import { appEventOf } from '../guides/app-event.ts'
import { appChanged } from '../stores/app-changed.ts'

/** Leaves time to find a second factor or to create an account first. */
const PENDING_FLOW_TTL_MS = 30 * 60_000

type Begun = {
  slug: string
  /** The sign-in's own store. Its state and verifier end with it. */
  store: AppOAuthStore
  opensIn: SignInPlace
  /** Aborted when the person gives up the app or all of its sign-ins. Even a sign-in that is being completed then changes nothing more. */
  givenUp: AbortSignal
}
/** A sign-in whose page is open and whose browser hasn't returned yet. */
export type PendingFlow = Begun &
  (
    | { kind: 'api'; redeem: (code: string) => Promise<void> }
    | { kind: 'mcp'; url: string; provider: OAuthClientProvider; transport: StreamableHTTPClientTransport }
  )
export type ApiFlow = Extract<PendingFlow, { kind: 'api' }>
export type McpFlow = Extract<PendingFlow, { kind: 'mcp' }>

type Parked = { flow: PendingFlow; expiresAt: number; lapses: NodeJS.Timeout }

const parked = new Map<string, Parked>()
/** The newest sign-in of each app. An older one that is still finding its page never opens it. */
const newest = new Map<string, AbortController>()
/** Increases whenever a sign-in of the app begins, or all of them are given up. */
const turns = new Map<string, number>()

/** The number of the app's latest sign-in. A window that waits for an earlier one can stop. */
export const signInTurn = (slug: string): number => turns.get(slug) ?? 0

/** Starts a new sign-in of an app, which replaces any earlier one, even one whose page isn't open yet. */
export function beginSignInOf(slug: string, own: AbortController): { isNewest: () => boolean } {
  cancelOpenSignInsOf(slug)
  newest.set(slug, own)
  return { isNewest: () => newest.get(slug) === own }
}

export function parkFlow(state: string, flow: PendingFlow, now: number): void {
  const lapses = setTimeout(() => void lapse(state).catch(captureFor('apps')), PENDING_FLOW_TTL_MS).unref()
  parked.set(state, { flow, expiresAt: now + PENDING_FLOW_TTL_MS, lapses })
  // Tells a window that waits for the earlier sign-in that it was replaced.
  appChanged(flow.slug)
}

/**
 * Removes and returns the flow with this state, so that a second browser with the same state finds none. An expired flow isn't returned,
 * even if the computer slept through its timer.
 */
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

/** Cancels only this sign-in. A newer one of the same app, perhaps in another window, goes on. */
export function cancelFlow(state: string): void {
  const flow = take(state)
  if (flow) void closeFlow(flow)
}

/** Cancels all sign-ins of an app that are in progress, even if a browser has already returned. */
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
  if (flow.kind === 'mcp') await flow.transport.close().catch(() => {})
}

/**
 * Ends a sign-in that nobody finished. Tells the windows and chats that wait for the app, so that they can offer another way or another
 * try.
 */
export async function lapse(state: string): Promise<void> {
  const flow = take(state)
  if (!flow) return
  await closeFlow(flow)
  if (readConnection(flow.slug)?.status === 'connected') return
  const error = 'The sign-in page was left open without finishing, and the sign-in lapsed.'
  recordConnection(flow.slug, { status: 'needs-sign-in', ended: 'expired', error })
  appChanged(flow.slug, await appEventOf(flow.slug, { event: 'failed', ended: 'expired', detail: error }))
}
