import { setTimeout as wait } from 'node:timers/promises'
import type { GuestHistory } from '../../types/guests.ts'
import type { Session } from '../pipe.ts'

/** Each takes as long as an empty page of its site does, and the person waits for all of them. */
const MOST_BEFORE = 7
const MOST_AFTER = 3
const PASSED_WITHIN_MS = 3000
const LOOK_EVERY_MS = 10

/** What only its own page held can't be loaded by another. */
const hasPlace = ({ address }: GuestHistory['entries'][number]) => /^(?:https?|file):/i.test(address)

/** The page that was up, with the nearest of those that another page can step to. */
export function movable({ entries, index, scroll }: GuestHistory): GuestHistory {
  const before = entries.slice(0, index).filter(hasPlace).slice(-MOST_BEFORE)
  const after = entries
    .slice(index + 1)
    .filter(hasPlace)
    .slice(0, MOST_AFTER)
  return { entries: [...before, ...entries.slice(index, index + 1), ...after], index: before.length, ...(scroll && { scroll }) }
}

/**
 * Takes a page through addresses, so that they stand in its list of visited pages: the browser has no other way to fill that. No server is
 * asked. Empty pages come, by a session that is there for that alone, and whoever steps back to one has the real one loaded.
 */
export async function passThrough(
  own: Session,
  { entries, index: up, scroll = { x: 0, y: 0 } }: GuestHistory,
  loadedAddress: (address: string) => string,
): Promise<void> {
  let title = ''
  const body = `<body style="margin: 0; width: calc(100vw + ${scroll.x}px); height: calc(100vh + ${scroll.y}px)">`
  own.on('Fetch.requestPaused', ({ requestId }) =>
    own.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: [
        { name: 'content-type', value: 'text/html; charset=utf-8' },
        // The browser must not show it again as it was left.
        { name: 'cache-control', value: 'no-store' },
      ],
      body: Buffer.from(`<!doctype html><title>${title.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</title>${body}`).toString(
        'base64',
      ),
    }),
  )
  own.tell('Network.enable')
  own.tell('Network.setBypassServiceWorker', { bypass: true })
  await own.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
  for (const [index, entry] of entries.entries()) {
    title = entry.title
    const url = loadedAddress(entry.address)
    await own.send('Page.navigate', { url })
    // No event tells that the list has the page with its title, which one that is left earlier loses.
    await until(async () => {
      const listed = await own.send('Page.getNavigationHistory')
      const last = listed.entries[listed.currentIndex]
      return last?.url === url && last.title === title
    })
    // The browser scrolls whatever page is stepped to to where it was left, and would undo anything else.
    if (index === up && (scroll.x || scroll.y)) await own.send('Runtime.evaluate', { expression: `scrollTo(${scroll.x}, ${scroll.y})` })
    // The browser refuses while the page changes its process.
    if (index === 0) await until(async () => (await own.send('Page.resetNavigationHistory'), true))
  }
}

/** Tries until it is so, or for as long as one page may take. */
export async function until(isSo: () => Promise<boolean>): Promise<void> {
  const last = Date.now() + PASSED_WITHIN_MS
  while (!(await isSo().catch(() => false)) && Date.now() < last) await wait(LOOK_EVERY_MS)
}
