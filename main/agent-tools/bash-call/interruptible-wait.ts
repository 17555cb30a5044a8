import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

/** Why a wait ended early: a message arrived for the session. */
export class WaitInterrupt extends Error {
  override readonly name = 'WaitInterrupt'
  /** Who sent it. */
  readonly from: string
  constructor(from: string) {
    super(`A message arrived from ${from}`)
    this.from = from
  }
}

const waits = new Map<SessionId, Set<AbortController>>()

/** A wait inside a command that ends as soon as the session has a message to hear. `release` must be called at its end. */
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

/** How many waits of the session are open: that of its call, and those of the commands in it. */
export const openWaits = (sessionId: SessionId): number => waits.get(sessionId)?.size ?? 0

/** Called when a message reaches a session at work. */
export function endWaits(sessionId: SessionId, from = 'person'): void {
  for (const wait of waits.get(sessionId) ?? []) wait.abort(new WaitInterrupt(from))
}
