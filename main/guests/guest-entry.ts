import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { BrowserTargetId, LastLoad, SurfaceSize } from '../../src/shared/browser/targets.ts'
import type { GuestEventListener } from '../base/browser-view-manager.ts'
import type { EntryPhase } from './entry-phase.ts'
import type { PagePlace } from './life/page-place.ts'

/**
 * What the main process holds of one page of the built-in browser. A page that takes another's place, in another window say, has an
 * entry of its own under the same target id: after every wait, look up the entry again.
 */
export type GuestEntry = {
  readonly targetId: BrowserTargetId
  /** Higher than that of every entry before. */
  readonly generation: number
  attach: AttachSignal
  phase: EntryPhase
  /** The window that draws the page, or is to; null while none is named. */
  hostId: string | null
  /** The page itself; null until its window has made it. */
  guestContents: Guest | null
  /** It is being taken down or replaced: nothing is sent to it any more. */
  closing: boolean
  /** Where a page that takes another's place begins. */
  src?: string
  /** What the page before it left it. */
  readonly place?: PagePlace
  /** The request by which another page opened it. */
  readonly opened?: string
  /** How the last load of its main frame ended. */
  lastLoad?: LastLoad

  /** Told once when the target itself ends, not when its page is replaced. */
  destructionListeners: Set<() => void>
  /** Told once when the page goes, also when another takes its place. */
  detachListeners: Set<() => void>
  /** Run once when the page goes. */
  disposers: Set<() => void>
  eventListeners: Set<GuestEventListener>
  /** Tells those who watch the page that the next load of that address brings back what was there. */
  restoring?: (address: string) => void
  /** Tells them that a window has it on screen now. */
  tellShown?: () => void
  /** Whether an agent is at work in the page. */
  isWorkedIn?: () => boolean

  asleep: boolean
  /** Some window has it on screen. */
  shown: boolean
  /** Since when it is out of sight, in milliseconds since 1970. */
  hiddenAt: number
  /** Its tab stepped away from it and keeps it as a step to come back to. */
  putAway: boolean

  /** An agent's input has reached the page. */
  hasAgentInput: boolean
  /** In milliseconds since 1970; 0 before the first. */
  lastAgentCommandAt: number
  /** For agents' commands, the page believes itself focused. */
  focusEmulated: boolean
  /** The size that an agent wants the page laid out at, and the one that its window gave it. */
  desiredSurface?: SurfaceSize
  effectiveSurface?: SurfaceSize

  /** Pictures of the page under way. A page with any does not sleep. */
  capturesRunning: number
  /** Downloads of the page under way. */
  downloadsRunning: number
  /** It has the microphone or the camera: it does not sleep, and nobody loads it again unasked. */
  usesDevices: boolean
  /** When and where an agent's command allowed a download. */
  authorizedDownloadAt: number | null
  authorizedDownloadPath: string | null

  /** Undoes what a film of the page under way needs. */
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

/** Settles once: when the page's first load has settled, or when its entry was destroyed before that. */
type AttachSignal = {
  readonly promise: Promise<void>
  readonly settled: boolean
  resolve(): void
  reject(error: Error): void
}

function createAttachSignal(): AttachSignal {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  // Often nobody waits.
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
