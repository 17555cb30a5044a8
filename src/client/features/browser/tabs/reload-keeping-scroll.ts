import { z } from 'zod'
import type { GuestHandle } from '../../../common/pages/guest-handle.ts'

const PlaceSchema = z.object({ x: z.number(), y: z.number() })

/** How long a reloaded page may take to reach its previous length. */
const HOLDS_MS = 2000

/**
 * The scroll positions to which pages are still returning. A page that is reloaded in the meantime is at its top, so its own position would
 * be wrong.
 */
const onTheirWay = new WeakMap<object, Place>()
type Place = z.infer<typeof PlaceSchema>

/** Runs in the page. Keeps it scrolled to a position while it grows, until the person scrolls. */
const holdAt = ({ x, y }: Place) => `new Promise((done) => {
  const until = performance.now() + ${HOLDS_MS}
  let isFree = false
  const free = () => { isFree = true }
  for (const name of ['wheel', 'touchstart', 'keydown', 'mousedown']) addEventListener(name, free, { capture: true, once: true, passive: true })
  const hold = () => {
    if (isFree || performance.now() > until) return done()
    scrollTo({ left: ${x}, top: ${y}, behavior: 'instant' })
    if (Math.abs(scrollX - ${x}) > 1 || Math.abs(scrollY - ${y}) > 1) requestAnimationFrame(hold)
    else done()
  }
  hold()
})`

/** Reloads a page and restores its scroll position. */
export const reloadKeepingScroll = (guest: Pick<GuestHandle, 'on' | 'reload' | 'run' | 'url'>): Promise<void> =>
  keepingScroll(guest, () => guest.reload())

/** Restores a page's scroll position after any kind of load. */
export async function keepingScroll<Answer>(guest: Pick<GuestHandle, 'on' | 'run' | 'url'>, load: () => Answer): Promise<Awaited<Answer>> {
  const place = onTheirWay.get(guest) ?? PlaceSchema.safeParse(await guest.run('({ x: scrollX, y: scrollY })').catch(() => undefined)).data
  const url = guest.url()
  if (!place || (place.x === 0 && place.y === 0)) return await load()
  // With several loads at once, only the last one counts as the page's arrival.
  const own = { ...place }
  onTheirWay.set(guest, own)
  const arrive = () => {
    if (onTheirWay.get(guest) === own) onTheirWay.delete(guest)
  }
  const stop = guest.on('did-stop-loading', () => {
    stop()
    if (guest.url() === url) guest.run(holdAt(own)).then(arrive, arrive) // An error means that the page has closed.
    else arrive()
  })
  try {
    return await load()
  } catch (error) {
    stop()
    arrive()
    throw error
  }
}

/** Scrolls a page by a distance, even if it is still returning to its scroll position. */
export function scrollOnArrival(guest: Pick<GuestHandle, 'run'>, by: Place): void {
  const place = onTheirWay.get(guest)
  if (place) Object.assign(place, { x: place.x + by.x, y: place.y + by.y })
  else guest.run(`scrollBy({ left: ${by.x}, top: ${by.y}, behavior: 'instant' })`).catch(() => {}) // The page has closed.
}
