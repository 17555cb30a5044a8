import { z } from 'zod'
import type { GuestHandle } from '../../../../lib/guest-pool/guest-handle.ts'

const PlaceSchema = z.object({ x: z.number(), y: z.number() })

/** How long a page may take to be as long as it was. */
const HOLDS_MS = 2000

/** Where pages belong that are on their way there: one that is loaded once more meanwhile stands at its top. */
const onTheirWay = new WeakMap<object, Place>()
type Place = z.infer<typeof PlaceSchema>

/** Runs in the page: holds it at a place while it grows, until the person moves it. */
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

/** Loads a page again and puts it back where the person had scrolled it to. */
export const reloadKeepingScroll = (guest: Pick<GuestHandle, 'on' | 'reload' | 'run' | 'url'>): Promise<void> =>
  keepingScroll(guest, () => guest.reload())

/** The same for any other way of loading it. */
export async function keepingScroll<Answer>(guest: Pick<GuestHandle, 'on' | 'run' | 'url'>, load: () => Answer): Promise<Awaited<Answer>> {
  const place = onTheirWay.get(guest) ?? PlaceSchema.safeParse(await guest.run('({ x: scrollX, y: scrollY })').catch(() => undefined)).data
  const url = guest.url()
  if (!place || (place.x === 0 && place.y === 0)) return await load()
  // Of several loads, the last one's tells when the page is there.
  const own = { ...place }
  onTheirWay.set(guest, own)
  const arrive = () => {
    if (onTheirWay.get(guest) === own) onTheirWay.delete(guest)
  }
  const stop = guest.on('did-stop-loading', () => {
    stop()
    if (guest.url() === url) guest.run(holdAt(own)).then(arrive, arrive) // Or it went meanwhile.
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

/** Scrolls a page that may still be on its way to where it was. */
export function scrollOnArrival(guest: Pick<GuestHandle, 'run'>, by: Place): void {
  const place = onTheirWay.get(guest)
  if (place) Object.assign(place, { x: place.x + by.x, y: place.y + by.y })
  else guest.run(`scrollBy({ left: ${by.x}, top: ${by.y}, behavior: 'instant' })`).catch(() => {}) // It is gone.
}
