import type { Guest, GuestState } from '@tesselwick/desktop/types/guests.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { withoutPageEditParam } from '../../src/shared/browser/page-edit-address.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import { captureServerException } from '../base/capture-exception.ts'
import type { GuestEntry } from './guest-entry.ts'

/** What a window hears of the pages that it draws. */
export type GuestEvents = {
  'did-start-loading': { url: string }
  /** The main frame has another document. The response code is 0 where there is none. */
  'did-navigate': { url: string; httpResponseCode: number }
  'did-navigate-in-page': { url: string }
  'dom-ready': object
  'did-stop-loading': object
  'did-fail-load': { errorCode: number; errorDescription: string; url: string; isMainFrame: boolean }
  /** The state alone has changed. */
  'did-change': object
  /** The person clicked here for the page's menu, in its own pixels. */
  menu: { x: number; y: number }
  /** The person pressed something in it, by the mouse. */
  press: object
  /** The person pressed a thumb button of the mouse over the page. */
  thumb: { direction: 'back' | 'forward' }
  /** The person pressed Escape in it, and it had no use for that. */
  escape: object
}

type NewsOf<Name extends keyof GuestEvents> = { name: Name; event: GuestEvents[Name] }
/** One event of one page, with how the page stands after it. */
export type GuestNews = { targetId: BrowserTargetId; generation: number; state: GuestState } & {
  [Name in keyof GuestEvents]: NewsOf<Name>
}[keyof GuestEvents]

/** Carries them from the pages to the windows. */
export const guestNews = createPublisher<{ news: GuestNews }>((error) => captureServerException(error, { area: 'guests' }))

export const standingOf = ({ targetId, generation }: GuestEntry, guest: Guest): GuestNews => ({
  targetId,
  generation,
  state: shownState(guest.state()),
  name: 'did-change',
  event: {},
})

/** Windows know a page that is being edited by its file alone. The browser calls one without a title by its address. */
const shownState = (state: GuestState): GuestState => {
  const [address, title] = [state.address, state.title].map(withoutPageEditParam)
  return address === state.address ? state : { ...state, address, title }
}

/** Tells windows of a page for as long as it lives. */
export function tellWindows(entry: GuestEntry, guest: Guest): void {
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
  guest.on('input', ({ button, kind }) => {
    if (button === 'back' || button === 'forward') tell('thumb', { direction: button })
    else if (kind === 'press') tell('press', {})
  })
}
