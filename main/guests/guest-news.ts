import type { Guest, GuestState } from '@tesselwick/desktop/types/guests.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { withoutPageEditParam } from '../../src/shared/browser/page-edit-address.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import { captureServerException } from '../base/capture-exception.ts'
import type { GuestEntry } from './guest-entry.ts'

/** The events that a window gets about the pages it draws. */
export type GuestEvents = {
  'did-start-loading': { url: string }
  /** The main frame has a new document. The response code is 0 if there is none. */
  'did-navigate': { url: string; httpResponseCode: number }
  'did-navigate-in-page': { url: string }
  'dom-ready': object
  'did-stop-loading': object
  'did-fail-load': { errorCode: number; errorDescription: string; url: string; isMainFrame: boolean }
  /** Only the state has changed. */
  'did-change': object
  /** The person right-clicked the page at this point, in the page's own pixels. */
  menu: { x: number; y: number }
  /** The person pressed a mouse button in the page. */
  press: object
  /** The person pressed the back or forward button of the mouse over the page. */
  thumb: { direction: 'back' | 'forward' }
  /** The person pressed Escape in the page, which didn't use the key itself. */
  escape: object
  /** The person turned the wheel with Ctrl over the page, which didn't use that itself. */
  zoom: { direction: 'in' | 'out' }
}

type NewsOf<Name extends keyof GuestEvents> = { name: Name; event: GuestEvents[Name] }
/** An event of a page, with the page's state after it. */
export type GuestNews = { targetId: BrowserTargetId; generation: number; state: GuestState } & {
  [Name in keyof GuestEvents]: NewsOf<Name>
}[keyof GuestEvents]

/** Passes the events from pages to windows. */
export const guestNews = createPublisher<{ news: GuestNews }>((error) => captureServerException(error, { area: 'guests' }))

export const standingOf = ({ targetId, generation }: GuestEntry, guest: Guest): GuestNews => ({
  targetId,
  generation,
  state: shownState(guest.state()),
  name: 'did-change',
  event: {},
})

/**
 * The state as windows see it. A page that is being edited has its file's address. A page without a title has none, where the browser would
 * report its address.
 */
const shownState = (state: GuestState): GuestState => {
  const [address, title] = [state.address, state.title].map(withoutPageEditParam)
  return address === state.address ? state : { ...state, address, title }
}

/** Sends a page's events to windows for as long as it exists. */
export function forwardGuestEvents(entry: GuestEntry, guest: Guest): void {
  const tell = <Name extends keyof GuestEvents>(name: Name, event: GuestEvents[Name]) =>
    guestNews.publish('news', { ...standingOf(entry, guest), name, event } as GuestNews)
  tell('did-change', {})
  guest.on('changed', () => tell('did-change', {}))
  guest.on('started', ({ address }) => tell('did-start-loading', { url: withoutPageEditParam(address) }))
  guest.on('navigated', ({ address, status, isWithinPage }) =>
    isWithinPage
      ? tell('did-navigate-in-page', { url: withoutPageEditParam(address) })
      : tell('did-navigate', { url: withoutPageEditParam(address), httpResponseCode: status }),
  )
  guest.on('ready', () => tell('dom-ready', {}))
  guest.on('finished', () => tell('did-stop-loading', {}))
  guest.on('failed', ({ address, code, name, isMainFrame }) =>
    tell('did-fail-load', { errorCode: code, errorDescription: name, url: address, isMainFrame }),
  )
  guest.on('menu', ({ x, y }) => tell('menu', { x, y }))
  guest.on('escape', () => tell('escape', {}))
  guest.on('zoom', (direction) => tell('zoom', { direction }))
  guest.on('input', ({ button, kind }) => {
    if (button === 'back' || button === 'forward') tell('thumb', { direction: button })
    else if (kind === 'press') tell('press', {})
  })
}
