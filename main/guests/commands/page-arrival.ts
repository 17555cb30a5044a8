import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { isPageWork } from './page-work.ts'

/** Most pages are read by then. One that comes slowly or goes on and on is looked at as it is, and holds up no further command. */
const READ_WITHIN_MS = 1000
const LOOKS = /^(?:Accessibility|DOM|DOMSnapshot|Runtime)\./
const ENDS = ['ready', 'finished', 'crashed', 'gone'] as const

const arrivals = new WeakMap<Guest, Promise<void>>()

/** A click may lead to another page, of which an agent that looks at once would see no title yet, and half of the rest. */
export async function pageRead({ guestContents: guest }: GuestEntry, method: string, params: object): Promise<void> {
  if (!guest || !/^(?:waiting|committed)$/.test(guest.state().stage) || !LOOKS.test(method) || !isPageWork(method, params)) return
  const arrival = arrivals.get(guest) ?? withinTimeout(nextArrival(guest), READ_WITHIN_MS, () => undefined)
  arrivals.set(guest, arrival)
  await arrival
}

function nextArrival(guest: Guest): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      for (const stop of stops) stop()
      arrivals.delete(guest)
      resolve()
    }
    const stops = ENDS.map((name) => guest.on(name, end))
  })
}
