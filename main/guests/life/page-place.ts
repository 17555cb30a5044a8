import type { Guest, GuestHistory } from '@tesselwick/desktop/types/guests.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { z } from 'zod'

/** A page that is too busy to answer by then comes back at its top, and the person does not wait for it. */
const PAGE_SCROLL_WAIT_MS = 2000
const FIRST_FRAME_WAIT_MS = 1000

const ScrolledSchema = z.object({ result: z.object({ value: z.tuple([z.number(), z.number()]) }) })

/** Where a page stands, for the one that takes its place in another window. */
export type PagePlace = { history?: GuestHistory; scroll?: { x: number; y: number } }

export async function placeOf(guest: Guest): Promise<PagePlace> {
  const [history, scroll] = await Promise.all([inTime(guest.history()), pageScrollOf(guest)])
  return { ...(history?.entries.length && { history }), ...(scroll && { scroll }) }
}
/** What does not come in time, or fails, is done without. */
const inTime = <Value>(asked: Promise<Value>) => settledWithin(asked, PAGE_SCROLL_WAIT_MS)

async function pageScrollOf(guest: Guest): Promise<PagePlace['scroll']> {
  const asked = guest.command('Runtime.evaluate', { expression: '[scrollX, scrollY]', returnByValue: true })
  const [x, y] = ScrolledSchema.safeParse(await inTime(asked)).data?.result.value ?? []
  return x === undefined || y === undefined ? undefined : { x, y }
}

/**
 * Scrolls a page that has loaded to where the one before it was. With its first frame, a page goes to the field in which one is to write at
 * once, so that is waited for; one that nobody sees may draw none.
 */
export async function settlePage(guest: Guest, { scroll }: PagePlace): Promise<void> {
  if (!scroll || (scroll.x === 0 && scroll.y === 0)) return
  const { x, y } = scroll
  // A page may glide to where it is sent; this one was there.
  const expression = `new Promise((drawn) => { requestAnimationFrame(drawn); setTimeout(drawn, ${FIRST_FRAME_WAIT_MS}) }).then(() =>
    scrollTo({ left: ${x}, top: ${y}, behavior: 'instant' }))`
  await inTime(guest.command('Runtime.evaluate', { expression, awaitPromise: true }))
}
