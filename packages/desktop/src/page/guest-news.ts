import type { GuestMenu } from '../types/guests.ts'

/** The event of the window's page through which its guest elements reach the main process. */
export const GUEST_NEWS = 'tesselwick-guest'

/** How the lines of a page's console begin by which our script in it tells of a chord. What follows is the secret, then the chord. */
export const CHORD_LINE = 'tesselwick-chord '

/** How long a page keeps the keys after a chord for an app that does not answer it. */
export const KEYS_KEPT_MS = 3000

/** What only a guest's element hears; `id` is the guest's. */
export type ElementNews = { id: string } & (
  | { kind: 'failed'; address: string; code: number; name: string; isMainFrame: boolean }
  | { kind: 'sound'; isAudible?: boolean; isMuted?: boolean }
  | { kind: 'closes' }
  /** The person clicked into the page, and the browser gave the click to the window. The place is the page's own. */
  | { kind: 'click'; x: number; y: number; button: number; count: number; modifiers: number }
  /** A line of the page's console that may be a chord. */
  | { kind: 'chord'; line: string }
  | { kind: 'permission'; request: string; permission: string; address: string }
  | { kind: 'opens'; request: string; address: string; placement: string; isApart?: boolean; width?: number; height?: number }
  /** The element shows the window that another guest's page opened. */
  | { kind: 'adopted'; request: string }
)

/** What a script beside the page's own tells, from each of its frames. Places are the frame's own. */
export type GuestPageNews =
  /** A document has begun. */
  | { kind: 'document'; status: number }
  | { kind: 'title'; title: string; icons: string[] }
  | { kind: 'focus' }
  | { kind: 'blur' }
  | { kind: 'fullScreen'; isFullScreen: boolean }
  | { kind: 'escape' }
  | { kind: 'input'; input: 'key' | 'press' | 'wheel'; x?: number; y?: number; button?: number; isWriting?: boolean }
  | { kind: 'menu'; menu: PageMenu }
  /** The page wants to stay, and what was to take its place was called off. */
  | { kind: 'leaving'; address: string }
  /** The person pressed a chord, and their next keys are kept. Which one it is comes by the page's console. */
  | { kind: 'chord' }
  /** A key that is not for this page: the app had the focus lent to it, or is about to answer a chord. */
  | { kind: 'stray'; key: StrayKey }

export type PageMenu = Omit<GuestMenu, 'document' | 'frame'>
export type StrayKey = {
  /** When it was pressed: the pages that heard of it may tell so in any order. */
  at: number
  isDown: boolean
  key: string
  code: string
  keyCode: number
  modifiers: number
  location: number
  isRepeat: boolean
}
/** A key that the app is about to send, as the page will hear it. */
export type OwnKey = { isDown: boolean; key?: string; keyCode?: number }
