import { z } from 'zod'
import type { GuestHandle } from '../../../../lib/guest-pool/guest-handle.ts'

const PlaceSchema = z.object({ x: z.number(), y: z.number() })

/** How long a page may take to be as long as it was. */
const HOLDS_MS = 2000

/** Runs in the page: holds it at a place while it grows, until the person moves it. */
const holdAt = ({ x, y }: z.infer<typeof PlaceSchema>) => `(() => {
  const until = performance.now() + ${HOLDS_MS}
  let isFree = false
  const free = () => { isFree = true }
  for (const name of ['wheel', 'touchstart', 'keydown', 'mousedown']) addEventListener(name, free, { capture: true, once: true, passive: true })
  const hold = () => {
    if (isFree || performance.now() > until) return
    scrollTo({ left: ${x}, top: ${y}, behavior: 'instant' })
    if (Math.abs(scrollX - ${x}) > 1 || Math.abs(scrollY - ${y}) > 1) requestAnimationFrame(hold)
  }
  hold()
})()`

/** Loads a page again and puts it back where the person had scrolled it to. */
export const reloadKeepingScroll = (guest: Pick<GuestHandle, 'on' | 'reload' | 'run' | 'url'>): Promise<void> =>
  keepingScroll(guest, () => guest.reload())

/** The same for any other way of loading it. */
export async function keepingScroll<Answer>(guest: Pick<GuestHandle, 'on' | 'run' | 'url'>, load: () => Answer): Promise<Awaited<Answer>> {
  const place = PlaceSchema.safeParse(await guest.run('({ x: scrollX, y: scrollY })').catch(() => undefined)).data
  const url = guest.url()
  if (!place || (place.x === 0 && place.y === 0)) return await load()
  const stop = guest.on('did-stop-loading', () => {
    stop()
    if (guest.url() === url) guest.run(holdAt(place)).catch(() => {}) // It went meanwhile.
  })
  return await load()
}
