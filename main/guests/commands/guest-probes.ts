import { setTimeout as wait } from 'node:timers/promises'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { CdpCommandTimeoutError } from './command-timeout.ts'

/** Longer than a page that still loads is busy at a stretch. */
const GUEST_PROBE_TIMEOUT_MS = 5000
const RENDERING_REUSE_MS = 2000
/** A page that draws does so far sooner, also on a slow computer. */
const FRAME_WAIT_MS = 500
const RENDERING_PROBE = `new Promise((tell) => { requestAnimationFrame(() => tell(true)); setTimeout(tell, ${FRAME_WAIT_MS}, false) })`

/** The answer of a page to a question that any page answers at once, or what `onTimeout` says. */
export const withinGuestProbeTimeout = <Value>(answer: Promise<Value>, onTimeout: () => Value | Error): Promise<Value> =>
  withinTimeout(answer, GUEST_PROBE_TIMEOUT_MS, onTimeout)

const seen = new WeakMap<GuestEntry, { isRendering: boolean; at: number }>()

/** Whether the page draws: one that doesn't loses what is pressed in it. Fails where it doesn't answer at all. */
export async function guestIsRendering(entry: GuestEntry, method: string): Promise<boolean> {
  const guest = entry.guestContents
  if (!guest) return true
  const known = seen.get(entry)
  if (known && Date.now() - known.at < RENDERING_REUSE_MS) {
    // One that was made to draw for the last act goes on for a moment, and would seem to do so by itself.
    if (!known.isRendering) known.at = Date.now()
    return known.isRendering
  }
  const seconds = GUEST_PROBE_TIMEOUT_MS / 1000
  const asked = guest.command('Runtime.evaluate', { expression: RENDERING_PROBE, awaitPromise: true, returnByValue: true }).then(
    (answer) => (answer as { result?: { value?: unknown } } | undefined)?.result?.value !== false,
    () => true,
  )
  // Where a page may run no scripts, neither frames nor time tell it anything.
  const withoutScripts = guest.command('Runtime.evaluate', { expression: '1' }).then(
    () => wait(2 * FRAME_WAIT_MS, false, { ref: false }),
    () => asked,
  )
  const isRendering = await withinGuestProbeTimeout(
    Promise.race([asked, withoutScripts]),
    () =>
      new CdpCommandTimeoutError(
        method,
        `The page did not answer within ${seconds}s, so the input was not sent; it may be unresponsive or still loading. Take a snapshot to see its current state before retrying.`,
      ),
  )
  seen.set(entry, { isRendering, at: Date.now() })
  return isRendering
}
