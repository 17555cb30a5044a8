import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

/** Why a command stopped waiting: a message came for its session. */
export class WaitInterrupt extends Error {}

const waits = new Map<SessionId, Set<AbortController>>()

/** For a command that merely waits: the signal aborts when a message reaches the session. `release` ends the wait. */
export function interruptibleWait(sessionId: SessionId): { signal: AbortSignal; release: () => void } {
  const controller = new AbortController()
  waits.set(sessionId, (waits.get(sessionId) ?? new Set()).add(controller))
  const release = () => {
    const own = waits.get(sessionId)
    if (own?.delete(controller) && !own.size) waits.delete(sessionId)
  }
  return { signal: controller.signal, release }
}

/** What a turn's `messageArrived` calls. */
export function interruptWaits(sessionId: SessionId): void {
  for (const controller of waits.get(sessionId) ?? []) controller.abort(new WaitInterrupt('A message arrived'))
}
