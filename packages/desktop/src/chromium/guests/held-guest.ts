import type { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Guest, GuestEvents } from '../../types/guests.ts'
import type { OwnWindow } from '../app-window.ts'
import type { Session } from '../pipe.ts'

/** A guest's page from its first moment on. */
export type HeldGuest = {
  readonly targetId: string
  readonly session: Session
  /** The page, and what in it has a process or a thread of its own: frames of other sites, workers. By their targets' ids. */
  readonly parts: Map<string, GuestPart>
  readonly news: ReturnType<typeof createPublisher<GuestEvents>>
  readonly hearers: Set<Parameters<Guest['onCommandEvent']>[0]>
  /** Known once its element has told; `guest` once the app has claimed it. */
  id?: string
  partition?: string
  window?: OwnWindow
  guest?: Guest
  /** Whether a frame may get the document for which it has set out. Whoever holds up its request asks. */
  mayGo?: (frame: string) => Promise<boolean>
  /** For a window that a page opened: whose, and what its element will name. */
  opener?: HeldGuest
  request?: string
}

export type GuestPart = {
  readonly targetId: string
  /** "page", "iframe", "worker", "service_worker" and the other types of DevTools targets. */
  readonly kind: string
  readonly address: string
  readonly session: Session
  /** In which part it is. */
  readonly parent?: GuestPart
  /** The frames of this part by the id of the world in which our script watches them. */
  readonly worlds: Map<number, string>
  /** What is around each of its frames. */
  readonly frames: Map<string, string | undefined>
}

/** What a room beside this one adds to guests. */
export type GuestCompanion = {
  /**
   * A part of a claimed guest has come up. Nothing loads or runs in it yet, and what is sent to its session at once comes before
   * that happens.
   */
  attached(guest: HeldGuest & { guest: Guest; partition: string }, part: GuestPart): void
  /** The page asks its element for a permission, in the element's own words, such as "media". Without an answer it is refused. */
  permission(guest: HeldGuest & { guest: Guest; partition: string }, ask: { permission: string; address: string }): Promise<boolean>
}

export const isClaimed = (one: HeldGuest): one is HeldGuest & { guest: Guest; partition: string } => one.guest !== undefined
