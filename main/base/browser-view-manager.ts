import type { Guest, GuestSession } from '@tesselwick/desktop/types/guests.ts'
import type { BrowserTargetId, LastLoad, SurfaceSize } from '../../src/shared/browser/targets.ts'

export type TargetHost = {
  /** The window that asks for the page. */
  windowId: string
  /** Whether it takes the page from another that has it: always, or when nobody uses it there. */
  take?: 'always' | 'parked'
  /** The request of the event "opens" by which another page of this window opened this one: the two know each other. */
  opened?: string
}

/** A page as DevTools clients list it. */
export type BrowserTarget = { id: BrowserTargetId; title: string; type: 'page'; url: string }

/** What the process that draws a page costs, with the other pages that it draws too. */
export type GuestCost = { cpuPercent: number; memoryBytes: number; sharedWith: BrowserTargetId[] }

/** Whether ads are blocked in the tabs that were named, and whether the person's own setting blocks them at all. */
export type BlockingState = { task: boolean; workspace: boolean }

/** Hears a page's DevTools events, with the frame of another site that they came from. */
export type GuestEventListener = Parameters<Guest['onCommandEvent']>[0]

/**
 * All pages of the built-in browser, and the only road by which an agent's DevTools command reaches one. It makes no page itself: it
 * records what is wanted, the pool of the window that is to draw the page makes it, and the manager takes it over.
 */
export type BrowserViewManager = {
  /** The workspace runs without windows: whoever needs one goes another way. */
  readonly hasNoWindow: boolean

  /** Settles once the page is there and its first load has settled. */
  createTarget(targetId: BrowserTargetId, host?: TargetHost): Promise<void>
  /** Ends the page. With a window, only if that window draws it: a tab on its way to another window leaves the page alive. */
  closeTarget(targetId: BrowserTargetId, windowId?: string): void
  listTargets(): Promise<BrowserTarget[]>
  /** Nothing for a page that is not loaded. */
  getTargetMeta(targetId: BrowserTargetId): { generation: number } | null
  getTargetUrl(targetId: BrowserTargetId): string | undefined

  /** An agent's command. What it fails with is worded for the agent. */
  sendCommand(targetId: BrowserTargetId, method: string, params?: object, frame?: string): Promise<unknown>
  /** The same road for an agent's connection: what it sets in the page ends with the session. */
  openSession(targetId: BrowserTargetId): Promise<GuestSession>
  /** A load that the app itself makes; rejects with `CdpCommandTimeoutError` where the page does not answer. */
  loadPage(targetId: BrowserTargetId, address: string): Promise<void>
  /** The next load of that address brings back what was there: it is no visit. */
  noteRestore(targetId: BrowserTargetId, address: string): void
  /** `onGone` is told once, when the page goes or another takes its place: subscribe again then. */
  subscribeEvents(targetId: BrowserTargetId, onGone: () => void, onEvent: GuestEventListener): () => void
  lastLoadOf(targetId: BrowserTargetId): LastLoad | undefined
  stopScreencast(targetId: BrowserTargetId): void
  /** When the person last pressed, typed or scrolled in the page. */
  personInputAt(targetId: BrowserTargetId): number | undefined

  guestCost(targetId: BrowserTargetId): Promise<GuestCost | undefined>
  /** Turns blocking on or off for these tabs, or only says how it stands. */
  contentBlocking(targetIds: readonly BrowserTargetId[], on?: boolean): Promise<BlockingState>

  isGuestAsleep(targetId: BrowserTargetId): boolean
  /** Something in the page would suffer if it slept: a download, a picture, sound, a camera. */
  isGuestBusy(targetId: BrowserTargetId): boolean
  sleepGuest(targetId: BrowserTargetId): void
  setGuestShown(targetId: BrowserTargetId, shown: boolean): void

  /** The size that a page out of sight is laid out at; refused, with words for the agent, where its window can't draw that much. */
  requestGuestSurface(targetId: BrowserTargetId, size: SurfaceSize): { ok: true } | { ok: false; error: string }

  isHostOf(windowId: string, targetId: BrowserTargetId): boolean
  /** Every page that the leaving window draws goes on in the other one. Once it answers, the window may close. */
  handOffGuestsOf(fromWindowId: string, toWindowId: string): Promise<void>
}
