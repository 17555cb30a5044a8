import type { Guest, GuestHistory } from '@tesselwick/desktop/types/guests.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { z } from 'zod'

/** If a page is too busy to answer by then, its replacement starts at the top, and the person needn't wait. */
const PAGE_SCROLL_WAIT_MS = 2000
const FIRST_FRAME_WAIT_MS = 1000

const ScrolledSchema = z.object({ result: z.object({ value: z.tuple([z.number(), z.number()]) }) })

/** The history and scroll position of a page, for the one that replaces it in another window. */
export type PagePlace = { history?: GuestHistory; scroll?: { x: number; y: number } }

export async function pagePlaceOf(guest: Guest): Promise<PagePlace> {
  const [history, scroll] = await Promise.all([inTime(guest.history()), pageScrollOf(guest)])
  return { ...(history?.entries.length && { history }), ...(scroll && { scroll }) }
}
/** Anything that fails or comes too late is left out. */
const inTime = <Value>(asked: Promise<Value>) => settledWithin(asked, PAGE_SCROLL_WAIT_MS)

async function pageScrollOf(guest: Guest): Promise<PagePlace['scroll']> {
  const asked = guest.command('Runtime.evaluate', { expression: '[scrollX, scrollY]', returnByValue: true })
  const [x, y] = ScrolledSchema.safeParse(await inTime(asked)).data?.result.value ?? []
  return x === undefined || y === undefined ? undefined : { x, y }
}

/**
 * Scrolls a loaded page to where the one before it was. With its first frame, a page scrolls to its autofocus field, so this waits for that
 * frame. A page that nobody sees may not draw one.
 */
export async function settlePage(guest: Guest, { scroll }: PagePlace): Promise<void> {
  if (!scroll || (scroll.x === 0 && scroll.y === 0)) return
  const { x, y } = scroll
  // Scroll without animation, even if the page prefers a smooth one, since the page before was already there.
  const expression = `new Promise((drawn) => { requestAnimationFrame(drawn); setTimeout(drawn, ${FIRST_FRAME_WAIT_MS}) }).then(() =>
    scrollTo({ left: ${x}, top: ${y}, behavior: 'instant' }))`
  await inTime(guest.command('Runtime.evaluate', { expression, awaitPromise: true }))
}
