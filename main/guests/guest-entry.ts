import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import type { AttachSignal } from './attach-signal.ts'
import type { EntryPhase } from './entry-phase.ts'

/** A page's DevTools event, with the session of the cross-site frame that it came from. */
export type GuestEventListener = (method: string, params: unknown, frameSession: string | undefined) => void

/** A page's back and forward list, oldest first, and the place in it that the page is at. */
export type GuestHistoryList = { entries: { url: string; title: string }[]; index: number }

/**
 * What the main process holds of one page of the built-in browser. A page that takes another's place, in another window say, has an
 * entry of its own under the same target id: after every wait, read the entry from the manager again.
 */
export type GuestEntry = {
  readonly targetId: BrowserTargetId
  /** Higher than that of every entry before. */
  readonly generation: number
  /** The folder of the browser data that the page belongs to; `partitionOf` names the session. */
  readonly partitionDir: string
  readonly attach: AttachSignal
  phase: EntryPhase
  /** The window that draws the page, or is to; null while none is named. */
  hostId: string | null
  /** The page itself; null until its window has made it. */
  guestContents: Guest | null
  /** It is being taken down or replaced: nothing is sent to it any more. */
  closing: boolean
  /** Where a page that takes another's place begins. */
  src?: string
  /** The list to put into a page that takes another's place. */
  restoreHistory: GuestHistoryList | null

  /** Told once when the target itself ends, not when its page is replaced. */
  destructionListeners: Set<() => void>
  /** Told once when the page goes, also when another takes its place. */
  detachListeners: Set<() => void>
  /** Run once when the page goes. */
  disposers: Set<() => void>
  eventListeners: Set<GuestEventListener>

  asleep: boolean
  /** Some window has it on screen. */
  shown: boolean
  /** Its tab stepped away from it and keeps it as a step to come back to. */
  putAway: boolean
  /** It has been sent anywhere since it came. */
  navigated: boolean

  /** The folders that an agent may keep the page in; null while none holds it. */
  agentFileRoots: readonly string[] | null
  /** An agent's input has reached the page. */
  hasAgentInput: boolean
  /** In milliseconds since 1970; 0 before the first. */
  lastAgentCommandAt: number
  focusEmulated: boolean
  /** The DevTools sessions of cross-site frames, by frame. */
  frameSessions: Map<string, string>

  /** Pictures of the page under way. A page with any does not sleep. */
  capturesRunning: number
  /** Downloads of the page under way. */
  downloadsRunning: number
  /** When and where an agent's command allowed a download. */
  authorizedDownloadAt: number | null
  authorizedDownloadPath: string | null
  pendingDownloadGuids: Map<string, string>
  agentDownloads: Set<string>

  screencastInterval: NodeJS.Timeout | null
  screencastSessionId: number
}
