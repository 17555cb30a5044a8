import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

/** Why a wait ended early: a message arrived for the session. */
export class WaitInterrupt extends Error {
  override readonly name = 'WaitInterrupt'
  readonly from: string
  constructor(from: string) {
    super(`A message arrived from ${from}`)
    this.from = from
  }
}

const waits = new Map<SessionId, Set<AbortController>>()

/** Starts a wait inside a command that ends as soon as a message arrives for the session. Call `release` when the wait is over. */
export function interruptibleWait(sessionId: SessionId): { signal: AbortSignal; release: () => void } {
  const controller = new AbortController()
  const ofSession = waits.get(sessionId) ?? new Set()
  waits.set(sessionId, ofSession.add(controller))
  return {
    signal: controller.signal,
    release() {
      ofSession.delete(controller)
      if (ofSession.size === 0 && waits.get(sessionId) === ofSession) waits.delete(sessionId)
    },
  }
}

/** How many waits the session has open: its call's own, and those of commands inside the call. */
export const openWaits = (sessionId: SessionId): number => waits.get(sessionId)?.size ?? 0

/** Ends a session's waits when a message reaches it during a turn. */
export function endWaits(sessionId: SessionId, from = 'person'): void {
  for (const wait of waits.get(sessionId) ?? []) wait.abort(new WaitInterrupt(from))
}
