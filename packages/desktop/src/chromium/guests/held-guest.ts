import type { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Guest, GuestEvents } from '../../types/guests.ts'
import type { OwnWindow } from '../app-window.ts'
import type { Session } from '../pipe.ts'

/** A guest's page from its first moment on. */
export type HeldGuest = {
  readonly targetId: string
  readonly session: Session
  /** The page, and the frames of other sites and workers in it that have a process or thread of their own, by target id. */
  readonly parts: Map<string, GuestPart>
  readonly news: ReturnType<typeof createPublisher<GuestEvents>>
  readonly hearers: Set<Parameters<Guest['onCommandEvent']>[0]>
  /** The sessions in which an agent makes the page believe that it has the focus. */
  readonly pretending: Set<Session>
  /** `id` is known once the guest's element has reported it, `guest` once the app has claimed it. */
  id?: string
  partition?: string
  window?: OwnWindow
  guest?: Guest
  /**
   * Whether a frame may load the document that it is navigating to, or anything that leaves the page as it is, such as a download. Whoever
   * holds up its request asks this.
   */
  mayGo?: (frame: string) => Promise<boolean | 'download'>
  /** Whether a form may be sent once more, because the page that it led to is loaded again. */
  maySendAgain?: () => Promise<boolean>
  /** The loads that sent a form. The browser may bring back the page of an earlier one. */
  readonly formLoads: Set<string>
  /** The address to which the app, not the page, is sending this guest. */
  led?: string
  /** For a window that a page opened: the guest that opened it, and what its element will report. */
  opener?: HeldGuest
  request?: string
  /** Sites' service workers don't answer for its next pages. */
  isWithoutWorkers: boolean
}

export type GuestPart = {
  readonly targetId: string
  /** "page", "iframe", "worker", "service_worker" and the other types of DevTools targets. */
  readonly kind: string
  readonly address: string
  readonly session: Session
  readonly parent?: GuestPart
  /** The frames of this part, by the id of the JavaScript world in which our script watches them. */
  readonly worlds: Map<number, string>
  /** The same for all JavaScript worlds, such as those of the page's own scripts. */
  readonly allWorlds: Map<number, string>
  /** The parent of each of its frames. */
  readonly frames: Map<string, string | undefined>
}

/** What another room adds to guests. */
export type GuestCompanion = {
  /**
   * A part of a claimed guest has started. Nothing has loaded or run in it yet. Commands that are sent to its session at once come before
   * that.
   */
  attached(guest: HeldGuest & { guest: Guest; partition: string }, part: GuestPart): void
  /** The page asks its element for a permission, named as the element does, such as "media". Without an answer it is refused. */
  permission(guest: HeldGuest & { guest: Guest; partition: string }, ask: { permission: string; address: string }): Promise<boolean>
}

export const isClaimed = (one: HeldGuest): one is HeldGuest & { guest: Guest; partition: string } => one.guest !== undefined
