import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { BrowserTargetId, LastLoad, SurfaceSize } from '../../src/shared/browser/targets.ts'
import type { GuestEventListener } from '../base/browser-view-manager.ts'
import type { EntryPhase } from './entry-phase.ts'
import type { PagePlace } from './life/page-place.ts'

/**
 * The main process's data about one page of the built-in browser. A page that replaces another, for example in another window, has an entry
 * of its own under the same target id. So look the entry up again after every `await`.
 */
export type GuestEntry = {
  readonly targetId: BrowserTargetId
  /** Higher than that of every earlier entry. */
  readonly generation: number
  attach: AttachSignal
  phase: EntryPhase
  /** The window that draws the page or will do so. Null while none is assigned. */
  hostId: string | null
  /** The page itself. Null until its window has created it. */
  guestContents: Guest | null
  /** The page is being closed or replaced, so nothing more is sent to it. */
  closing: boolean
  /** The address at which a page that replaces another one starts. */
  src?: string
  /** The history and scroll position taken over from the page before it. */
  readonly place?: PagePlace
  /** The request with which another page opened this one. */
  readonly opened?: string
  /** The result of the main frame's last load. */
  lastLoad?: LastLoad

  /** Called once when the target itself ends, but not when its page is replaced. */
  destructionListeners: Set<() => void>
  /** Called once when the page goes, even if another replaces it. */
  detachListeners: Set<() => void>
  /** Called once when the page goes. */
  disposers: Set<() => void>
  eventListeners: Set<GuestEventListener>
  /** Tells the page's watchers that the next load of that address restores an earlier page. */
  restoring?: (address: string) => void
  /** Tells the page's watchers that a window now shows it. */
  tellShown?: () => void
  /** Whether an agent is working in the page. */
  isWorkedIn?: () => boolean

  asleep: boolean
  /** Whether a window shows the page. */
  shown: boolean
  /** When the page was last hidden, in milliseconds since 1970. */
  hiddenAt: number
  /** The tab has navigated away from the page and keeps it for going back. */
  putAway: boolean

  /** Whether the page has received input from an agent. */
  hasAgentInput: boolean
  /** In milliseconds since 1970; 0 if there was none. */
  lastAgentCommandAt: number
  /** Whether the page was made to believe that it has the focus, for agents' commands. */
  focusEmulated: boolean
  /** The layout size that an agent wants for the page, and the one that its window gave it. */
  desiredSurface?: SurfaceSize
  effectiveSurface?: SurfaceSize

  /** How many pictures of the page are being taken. Until they are done, the page doesn't sleep. */
  capturesRunning: number
  downloadsRunning: number
  /** Whether the page uses the microphone or camera. If so, it doesn't sleep and isn't reloaded unasked. */
  usesDevices: boolean
  /** When an agent's command allowed a download, and where to. */
  authorizedDownloadAt: number | null
  authorizedDownloadPath: string | null

  /** Ends the recording of the page, if there is one. */
  stopScreencast?: () => void
}

let generations = 0

type Beginning = Pick<GuestEntry, 'opened' | 'place' | 'src'>
export function createEntry(targetId: BrowserTargetId, hostId: string | null = null, { opened, place, src }: Beginning = {}): GuestEntry {
  return {
    targetId,
    generation: ++generations,
    attach: createAttachSignal(),
    phase: 'pending',
    hostId,
    guestContents: null,
    closing: false,
    ...(src !== undefined && { src }),
    ...(place && { place }),
    ...(opened !== undefined && { opened }),
    destructionListeners: new Set(),
    detachListeners: new Set(),
    disposers: new Set(),
    eventListeners: new Set(),
    asleep: false,
    shown: false,
    hiddenAt: Date.now(),
    putAway: false,
    hasAgentInput: false,
    lastAgentCommandAt: 0,
    focusEmulated: false,
    capturesRunning: 0,
    downloadsRunning: 0,
    usesDevices: false,
    authorizedDownloadAt: null,
    authorizedDownloadPath: null,
  }
}

/** Settles once: when the page's first load has settled, or when its entry is destroyed before that. */
type AttachSignal = {
  readonly promise: Promise<void>
  readonly settled: boolean
  resolve(): void
  reject(error: Error): void
}

function createAttachSignal(): AttachSignal {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  // Often nobody awaits the promise.
  promise.catch(() => {})
  let settled = false
  return {
    promise,
    get settled() {
      return settled
    },
    resolve() {
      settled = true
      resolve()
    },
    reject(error) {
      settled = true
      reject(error)
    },
  }
}
