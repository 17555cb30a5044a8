import { setTimeout as wait } from 'node:timers/promises'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { CdpCommandTimeoutError } from './command-timeout.ts'

/** Longer than a loading page is ever busy without a break. */
const GUEST_PROBE_TIMEOUT_MS = 5000
const RENDERING_REUSE_MS = 2000
/** Pages that draw are much faster, even on a slow computer. */
const FRAME_WAIT_MS = 500
const RENDERING_PROBE = `new Promise((tell) => { requestAnimationFrame(() => tell(true)); setTimeout(tell, ${FRAME_WAIT_MS}, false) })`

/**
 * Waits for a page's answer to a question that any working page answers at once. After the timeout, returns or throws the result of
 * `onTimeout`.
 */
export const withinGuestProbeTimeout = <Value>(answer: Promise<Value>, onTimeout: () => Value | Error): Promise<Value> =>
  withinTimeout(answer, GUEST_PROBE_TIMEOUT_MS, onTimeout)

const seen = new WeakMap<GuestEntry, { isRendering: boolean; at: number }>()

/** Whether the page is drawing. If not, it loses input. Throws if the page doesn't answer at all. */
export async function guestIsRendering(entry: GuestEntry, method: string): Promise<boolean> {
  const guest = entry.guestContents
  if (!guest) return true
  const known = seen.get(entry)
  if (known && Date.now() - known.at < RENDERING_REUSE_MS) {
    // A page that was forced to draw for the last input continues for a moment, which would look as if it drew by itself.
    if (!known.isRendering) known.at = Date.now()
    return known.isRendering
  }
  const seconds = GUEST_PROBE_TIMEOUT_MS / 1000
  const asked = guest.command('Runtime.evaluate', { expression: RENDERING_PROBE, awaitPromise: true, returnByValue: true }).then(
    (answer) => (answer as { result?: { value?: unknown } } | undefined)?.result?.value !== false,
    () => true,
  )
  // If scripts are paused in the page, neither frames nor timers run, so the timeout runs here.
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
