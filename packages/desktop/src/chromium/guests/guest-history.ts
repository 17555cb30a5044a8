import { setTimeout as wait } from 'node:timers/promises'
import type { GuestHistory } from '../../types/guests.ts'
import type { Session } from '../pipe.ts'

/** Each entry takes as long as loading an empty page of its site, and the person waits for all of them. */
const MOST_BEFORE = 7
const MOST_AFTER = 3
const PASSED_WITHIN_MS = 3000
const LOOK_EVERY_MS = 10

/** Another page can't load addresses whose content only the old page held, such as `blob:`. */
const hasPlace = ({ address }: GuestHistory['entries'][number]) => /^(?:https?|file):/i.test(address)

/** Returns the page that was open, with the nearest history entries that another page can go back or forward to. */
export function movable({ entries, index, scroll }: GuestHistory): GuestHistory {
  const before = entries.slice(0, index).filter(hasPlace).slice(-MOST_BEFORE)
  const after = entries
    .slice(index + 1)
    .filter(hasPlace)
    .slice(0, MOST_AFTER)
  return { entries: [...before, ...entries.slice(index, index + 1), ...after], index: before.length, ...(scroll && { scroll }) }
}

/**
 * Fills a page's history by taking it through the given addresses: the browser has no other way. No server is asked. The entries are empty
 * pages, made over a session of their own. When the person goes back to one, the real page is loaded.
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
        // The browser must not restore the empty page from its cache.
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
    // No event says when the history has the page's title. A page that is left before that loses it.
    await waitUntil(async () => {
      const listed = await own.send('Page.getNavigationHistory')
      const last = listed.entries[listed.currentIndex]
      return last?.url === url && last.title === title
    })
    // The browser scrolls every page that it goes back to to its earlier position, and would undo anything else.
    if (index === up && (scroll.x || scroll.y)) await own.send('Runtime.evaluate', { expression: `scrollTo(${scroll.x}, ${scroll.y})` })
    // The browser refuses this while the page changes its process.
    if (index === 0) await waitUntil(async () => (await own.send('Page.resetNavigationHistory'), true))
  }
}

/** Tries until the condition holds, or for as long as one page may take. */
export async function waitUntil(isSo: () => Promise<boolean>): Promise<void> {
  const last = Date.now() + PASSED_WITHIN_MS
  while (!(await isSo().catch(() => false)) && Date.now() < last) await wait(LOOK_EVERY_MS)
}
