import type { Guest, GuestSession } from '@tesselwick/desktop/types/guests.ts'
import type { BrowserTargetId, LastLoad, SurfaceSize } from '../../src/shared/browser/targets.ts'

export type TargetHost = {
  windowId: string
  /**
   * Whether to take the page from another window that has it: always, or only if nobody uses it there. A page that holds what the person
   * entered stays.
   */
  take?: 'always' | 'parked'
  /** Set if another page of this window opened this one, to the request of that "opens" event. The two pages can then reach each other. */
  opened?: string
}

/** A page in the form that DevTools clients list. */
export type BrowserTarget = { id: BrowserTargetId; title: string; type: 'page'; url: string }

/** The cost of the process that draws a page, and the other pages that share it. */
export type GuestCost = { cpuPercent: number; memoryBytes: number; sharedWith: BrowserTargetId[] }

/** Whether ads are blocked in the given tabs, and whether the person's own setting blocks them at all. */
export type BlockingState = { task: boolean; workspace: boolean }

/** Called with a page's DevTools events. Events from a frame of another site also name that frame. */
export type GuestEventListener = Parameters<Guest['onCommandEvent']>[0]

/**
 * Manages all pages of the built-in browser. Every DevTools command of an agent goes through it. It doesn't create pages itself: it records
 * that one is wanted, the window that will draw the page creates it, and then the manager takes it over.
 */
export type BrowserViewManager = {
  /** Whether the workspace runs without windows. Callers that need one must find another way. */
  readonly hasNoWindow: boolean

  /** Settles once the page exists and its first load has ended. */
  createTarget(targetId: BrowserTargetId, host?: TargetHost): Promise<void>
  /**
   * Closes the page. With a window, does so only if that window draws the page, because a tab that moves to another window must keep its
   * page.
   */
  closeTarget(targetId: BrowserTargetId, windowId?: string): void
  listTargets(): Promise<BrowserTarget[]>
  /** Returns null for a page that isn't loaded. */
  getTargetMeta(targetId: BrowserTargetId): { generation: number } | null
  getTargetUrl(targetId: BrowserTargetId): string | undefined

  /** Sends an agent's command to the page. Errors are worded for the agent. */
  sendCommand(targetId: BrowserTargetId, method: string, params?: object, frame?: string): Promise<unknown>
  /** Like `sendCommand`, for an agent's connection. What it sets in the page is reset when the session ends. */
  openSession(targetId: BrowserTargetId): Promise<GuestSession>
  /** Loads a page for the app itself. Rejects with `CdpCommandTimeoutError` if the page doesn't answer. */
  loadPage(targetId: BrowserTargetId, address: string): Promise<void>
  /** Call this before a load that only restores an earlier page, so that it isn't counted as a visit. */
  noteRestore(targetId: BrowserTargetId, address: string): void
  /** `onGone` is called once, when the page is gone or has been replaced. Subscribe again then. */
  subscribeEvents(targetId: BrowserTargetId, onGone: () => void, onEvent: GuestEventListener): () => void
  lastLoadOf(targetId: BrowserTargetId): LastLoad | undefined
  stopScreencast(targetId: BrowserTargetId): void
  /** Returns when the person last clicked, typed or scrolled in the page. */
  personInputAt(targetId: BrowserTargetId): number | undefined

  guestCost(targetId: BrowserTargetId): Promise<GuestCost | undefined>
  /** Turns ad blocking on or off for these tabs. Without `on`, only returns the current state. */
  contentBlocking(targetIds: readonly BrowserTargetId[], on?: boolean): Promise<BlockingState>

  isGuestAsleep(targetId: BrowserTargetId): boolean
  /** Whether sleeping would interrupt something in the page, such as a download, a video, sound or a camera. */
  isGuestBusy(targetId: BrowserTargetId): boolean
  /** Call it for pages that nobody has looked at for long. A question that is open there is refused, also if the page sleeps already. */
  sleepGuest(targetId: BrowserTargetId): void
  setGuestShown(targetId: BrowserTargetId, shown: boolean): void

  /** Sets the size at which a hidden page is laid out. If its window can't draw that size, returns an error worded for the agent. */
  requestGuestSurface(targetId: BrowserTargetId, size: SurfaceSize): { ok: true } | { ok: false; error: string }

  isHostOf(windowId: string, targetId: BrowserTargetId): boolean
  /** Moves every page that one window draws, or those that are meant, to the other. When this settles, the first window may close. */
  handOffGuestsOf(fromWindowId: string, toWindowId: string, isMeant?: (targetId: BrowserTargetId) => boolean): Promise<void>
}
