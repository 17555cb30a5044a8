import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { BrowserTargetId, LastLoad, PoolTarget, SurfaceSize } from '../../src/shared/browser/targets.ts'
import type { GuestEntry, GuestEventListener } from './guest-entry.ts'

/** The window that asks for a page, and whether it takes the page from another that has it: always, or when nobody uses it there. */
export type TargetHost = { windowId: string; take?: 'always' | 'parked' }

/** A page as DevTools clients list it. */
export type BrowserTarget = { id: BrowserTargetId; title: string; type: 'page'; url: string }

/** What the process that draws a page costs, with the other pages that it draws too. */
export type GuestCost = { cpuPercent: number; memoryBytes: number; sharedWith: BrowserTargetId[] }

/** Whether ads are blocked in the tabs that were named, and whether the person's own setting blocks them at all. */
export type BlockingState = { task: boolean; workspace: boolean }

/**
 * The workspace configuration's `browser`: all pages of the built-in browser, and the only road by which a DevTools command reaches
 * one. It makes no page itself: it records what is wanted, the pool of the window that is to draw the page makes it, and the manager
 * takes it over.
 */
export type BrowserViewManager = {
  /** The workspace runs without windows: whoever needs one goes another way. */
  readonly hasNoWindow: boolean

  /** Settles once the page is there and its first load has settled. */
  createTarget(targetId: BrowserTargetId, partitionDir: string, host?: TargetHost): Promise<void>
  /** Ends the page. With a window, only if that window draws it: a tab on its way to another window leaves the page alive. */
  closeTarget(targetId: BrowserTargetId, windowId?: string): Promise<void>
  listTargets(): Promise<BrowserTarget[]>
  /** Nothing for a page that is not loaded. */
  getTargetMeta(targetId: BrowserTargetId): { generation: number } | null
  getTargetUrl(targetId: BrowserTargetId): string | undefined
  entryOf(targetId: BrowserTargetId): GuestEntry | undefined

  /** An agent's command. What it fails with is worded for the agent. */
  sendCommand(targetId: BrowserTargetId, method: string, params?: object, frameSession?: string): Promise<unknown>
  /** A load that the app itself makes; rejects with `CdpCommandTimeoutError` where the page does not answer. */
  loadPage(targetId: BrowserTargetId, address: string): Promise<void>
  /** The next load of that address brings back what was there: it is no visit. */
  noteRestore(targetId: BrowserTargetId, address: string): void
  /** `onGone` is told once, when the page goes or another takes its place: subscribe again then. */
  subscribeEvents(targetId: BrowserTargetId, onGone: () => void, onEvent: GuestEventListener): () => void
  lastLoadOf(targetId: BrowserTargetId): LastLoad | undefined
  stopScreencast(targetId: BrowserTargetId): void
  setAgentFileRoots(targetId: BrowserTargetId, roots: readonly string[] | null): void
  /** When the person last pressed, typed or scrolled in the page. */
  personInputAt(targetId: BrowserTargetId): number | undefined

  guestCost(targetId: BrowserTargetId): GuestCost | undefined
  /** Turns blocking on or off for these tabs, or only says how it stands. */
  contentBlocking(targetIds: readonly BrowserTargetId[], on?: boolean): Promise<BlockingState>

  isGuestAsleep(targetId: BrowserTargetId): boolean
  /** Something in the page would suffer if it slept: a download, a picture, sound, a camera. */
  isGuestBusy(targetId: BrowserTargetId): boolean
  sleepGuest(targetId: BrowserTargetId): void
  setGuestShown(targetId: BrowserTargetId, shown: boolean): void
  /** All pages of that window that its tabs stepped away from. */
  setPutAway(windowId: string, targetIds: readonly BrowserTargetId[]): void

  /** The size that a page out of sight is laid out at; refused, with words for the agent, where its window can't draw that much. */
  requestGuestSurface(targetId: BrowserTargetId, size: SurfaceSize): { ok: true } | { ok: false; error: string }
  /** What a window's pool reports: the size that it gave a page, and the most that it can draw. */
  recordEffectiveGuestSurface(targetId: BrowserTargetId, size: SurfaceSize): void
  recordRasterBudget(windowId: string, size: SurfaceSize): void

  /** The window's pool is up: pages can be drawn there. */
  bindHost(window: AppWindow, options?: { isSpare?: () => boolean }): void
  /** What that window's pool is to hold. */
  targetsOf(windowId: string): PoolTarget[]
  /** The window has made the page's element. Rejects where the page is not its to make. */
  attachGuest(windowId: string, target: Pick<PoolTarget, 'id' | 'generation'>): Promise<void>
  isHostOf(windowId: string, targetId: BrowserTargetId): boolean
  /** Every page that the leaving window draws goes on in the other one. */
  handOffGuestsOf(fromWindowId: string, toWindowId: string, hostedPages?: readonly BrowserTargetId[]): void
}
