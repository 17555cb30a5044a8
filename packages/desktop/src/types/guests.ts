import type { On } from './events.ts'
import type { AppWindow, Bounds } from './windows.ts'

/** Pages of the web inside an app window. A page makes the element (`createGuestElement`), the main process claims it. */
export type Guests = {
  /**
   * Waits for the guest that the window's page makes under this id. A guest that nobody claims is closed, since
   * markup of others could make one.
   */
  claim(window: AppWindow, id: string): Promise<Guest>
  of(id: string): Guest | undefined
  /**
   * The chords that the app takes from guests before their pages see them, such as "Control+t"; for guests made from now
   * on. Without it, those that open and close windows.
   */
  setChords(chords: string[]): void
}

export type Guest = {
  readonly id: string
  readonly window: AppWindow
  /** The DevTools id of the page, for those who attach to it by themselves. */
  readonly targetId: string
  address(): string
  title(): string
  /** Sends a DevTools command to the page, or to one of its cross-site frames by the frame's session. */
  command(method: string, params?: object, frameSession?: string): Promise<unknown>
  /** Hears the DevTools events of the page and of its cross-site frames. */
  onCommandEvent(listener: (method: string, params: unknown, frameSession: string | undefined) => void): () => void
  /** Answers once the page is on its way; rejects with the browser's reason when the address cannot be loaded. */
  load(address: string): Promise<void>
  /** Puts text into the page's focused field and leaves the window's focus where it is. */
  type(text: string): Promise<void>
  /** Presses and releases a key, such as "Enter" or "Control+a". The guest has the window's focus for that moment. */
  pressKey(key: string): Promise<void>
  /** Clicks a place of the page, in its own pixels, and gives the focus back to the window's page. */
  click(place: { x: number; y: number; button?: 'left' | 'middle' | 'right'; count?: number }): Promise<void>
  /** A PNG of what the page shows or of an area of it, also while the window is minimised. */
  picture(area?: Bounds): Promise<Uint8Array>
  /** The whole page as one MHTML document. */
  savePage(): Promise<string>
  /** Takes the element out of its window. */
  close(): Promise<void>
  on: On<GuestEvents>
}

export type GuestEvents = {
  navigated: { address: string }
  failed: { address: string; reason: string }
  /** The person pressed one of the app's chords while the guest had the focus, such as "Control+t". */
  chord: { chord: string }
  /** The page is no more: closed, crashed, or its window went. */
  gone: { crashed: boolean }
}
