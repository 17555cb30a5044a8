import type { On } from './events.ts'
import type { PageEnd } from './health.ts'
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
  state(): GuestState
  /** Answers once the page is on its way; rejects with the browser's reason when it cannot be loaded. Brings a crashed page back. */
  load(address: string): Promise<void>
  /** The pages that the guest can step to, the oldest first. The empty page that it began with is none of them. */
  history(): Promise<GuestHistory>
  /**
   * Gives a guest that has loaded nothing yet the pages that another could step to, and loads the one that was up. The others load when
   * somebody steps to them.
   */
  restore(history: GuestHistory): Promise<void>
  /** Steps so many pages forward, or back with a negative number; answers whether there was such a page. */
  step(by: number): Promise<boolean>
  /** Leaves nothing to step to but the page that is up. */
  clearHistory(): Promise<void>
  /**
   * Sends a DevTools command to the page, or to one of its cross-site frames by the frame's id. What it sets lasts as long as
   * the guest: those who come and go take a session. For `Input` commands, the same holds as for a session's.
   */
  command(method: string, params?: object, frame?: string): Promise<unknown>
  /** Hears the DevTools events of the page and of its cross-site frames. */
  onCommandEvent(listener: (method: string, params: unknown, frame: string | undefined) => void): () => void
  /** A DevTools session beside the app's own, for an agent's connection. What is set in it ends with it. */
  openSession(): Promise<GuestSession>
  /** Puts text into the page's focused field and leaves the window's focus where it is. */
  type(text: string): Promise<void>
  /** Presses and releases a key, such as "Enter" or "Control+a". The guest has the window's focus for that moment. */
  pressKey(key: string): Promise<void>
  /** Clicks a place of the page, in its own pixels, and gives the focus back to the window's page. */
  click(place: { x: number; y: number; button?: 'left' | 'middle' | 'right'; count?: number }): Promise<void>
  /** A PNG of what the page shows or of an area of it, also while the window is minimised. */
  picture(area?: Bounds): Promise<Uint8Array>
  /** A JPEG of what the page shows, so many pixels wide. The page does not notice. */
  smallPicture(size: { width: number; quality: number }): Promise<Uint8Array>
  /** How much its window draws of the page at once, in the screen's own pixels. What is larger has to be taken in pieces. */
  surface(): Promise<{ width: number; height: number }>
  /** While `work` runs, the person sees the page as it was: pieces of a picture would flash by. */
  whileStill<Value>(work: () => Promise<Value>): Promise<Value>
  /** The whole page as one MHTML document. */
  savePage(): Promise<string>
  /** Marks every place of the text and goes to the next one. Asked again for the same text, it goes on from there. */
  find(text: string, options?: { isBackwards?: boolean; isCaseSensitive?: boolean }): Promise<FoundInPage>
  /** Takes the marks away. The place that was found last stays selected if asked. */
  stopFind(options?: { keepsSelection?: boolean }): Promise<void>
  /** Opens the browser's own print dialog. */
  print(): Promise<void>
  /** Stops the page's sound without telling it. */
  mute(isMuted: boolean): Promise<void>
  /** Closes or keeps what the state's `dialog` tells of. */
  answerDialog(isAccepted: boolean, text?: string): Promise<void>
  /** Turns down an event "opens". */
  refuseWindow(request: string): Promise<void>
  /** The system's id of the process that draws the page; pages of one site may share it. */
  processId(): Promise<number | undefined>
  /** Shows the browser's tools for the page, in a window of their own; at what lies at a point, if one is given. */
  openDeveloperTools(at?: { x: number; y: number }): Promise<void>
  /** Whether the page wants to stay since it may hold what the person entered. Nobody is asked. */
  holdsEntries(): Promise<boolean>
  /**
   * Whether the page may be closed. One that wants to stay since it may hold what the person entered asks them, in the state's `dialog`; once
   * they agree, the event "closes" comes.
   */
  mayClose(): Promise<boolean>
  /** Takes the element out of its window, whatever the page wants. */
  close(): Promise<void>
  on: On<GuestEvents>
}

/** What a page is at now. Plain values, which a window can mirror. */
export type GuestState = {
  address: string
  title: string
  /** Addresses of the pictures that the page names for itself. */
  icons: string[]
  isLoading: boolean
  /** How far the page on its way has come; "idle" when none is. */
  stage: 'idle' | 'waiting' | 'committed' | 'ready'
  canGoBack: boolean
  canGoForward: boolean
  isAudible: boolean
  isMuted: boolean
  /** The page, or something in it, fills the screen. */
  isFullScreen: boolean
  /** The keyboard is in the page. */
  hasFocus: boolean
  /** The browser's tools for the page are open. */
  isInspected: boolean
  /** Its process ended. The next `load` brings it back. */
  isCrashed: boolean
  /** What the page asks. It stands still until somebody answers; before it is left ("beforeunload"), it goes on. */
  dialog?: GuestDialog
}

/** Before its first page. */
export const NEW_GUEST_STATE: GuestState = {
  address: 'about:blank',
  title: '',
  icons: [],
  isLoading: false,
  stage: 'idle',
  canGoBack: false,
  canGoForward: false,
  isAudible: false,
  isMuted: false,
  isFullScreen: false,
  hasFocus: false,
  isInspected: false,
  isCrashed: false,
}

export type GuestDialog = { kind: 'alert' | 'confirm' | 'prompt' | 'beforeunload'; message: string; text: string }
export type GuestHistory = {
  entries: { address: string; title: string }[]
  index: number
  /** Where the page that is up was scrolled to. */
  scroll?: { x: number; y: number }
}
/** `active` counts from 1, and is 0 when nothing was found. */
export type FoundInPage = { matches: number; active: number }

export type GuestEvents = {
  /** Something in `state` changed. */
  changed: GuestState
  /** The page sets out for another document. */
  started: { address: string }
  /** Another document is there, or the page moved within its own. The HTTP status is 0 where there is none. */
  navigated: { address: string; status: number; isWithinPage: boolean }
  /** The document is read, though its pictures may still load. */
  ready: void
  /** Nothing loads any more, also after a failure. */
  finished: void
  /** A load of the page or of a frame in it failed, with the browser's number and name, such as -105, "ERR_NAME_NOT_RESOLVED". */
  failed: { address: string; code: number; name: string; isMainFrame: boolean }
  /** A frame got another document; the page's own frame has no `parent`. Scripts that rewrite the page's address tell none. */
  document: { frame: string; parent?: string; address: string }
  /**
   * The page wants a window. Its element is made with `opened: request`, so that the two pages know each other, or it is refused. One
   * that is apart may not know its opener, as when the person has a link open in a new tab: it can only be refused, and its address be loaded elsewhere.
   */
  opens: {
    request: string
    address: string
    placement: 'foreground' | 'background' | 'window'
    isApart?: boolean
    width?: number
    height?: number
  }
  /** The page has closed itself, or the person agreed to that. Its element is still there. */
  closes: void
  /** The person asked for the page's menu. The page itself has none there. */
  menu: GuestMenu
  /** The person did something in the page: what the app sent itself is not told. */
  input: GuestInput
  /**
   * The person pressed one of the app's chords while the guest had the focus, such as "Control+t". Whatever they press until the held
   * work is done goes to who has the focus by then.
   */
  chord: { chord: string; hold: (work: Promise<unknown>) => void }
  /** The person pressed Escape in the page, which had no use for it. */
  escape: void
  /** Its process ended; the guest is still there. */
  crashed: PageEnd
  /** The page is no more: closed, or its window went. */
  gone: void
}

/** Places are in the page's own pixels, from the upper left corner of what it shows. `isWriting`: a key goes into a text. */
export type GuestInput = { kind: 'key' | 'press' | 'wheel'; at: number; x?: number; y?: number; button?: GuestButton; isWriting?: boolean }
/** The last two are the thumb's. The browser does not step by them. */
export type GuestButton = 'left' | 'middle' | 'right' | 'back' | 'forward'

/** What lies under the pointer. */
export type GuestMenu = {
  x: number
  y: number
  /** The frame's id for `command`, where it is one of another site. */
  frame?: string
  /** The id of the frame whose document it lies in. */
  document: string
  link?: { address: string; text: string }
  media?: { kind: 'image' | 'video' | 'audio'; address: string; isLoaded: boolean }
  /** The beginning of it, if it is very long. */
  selection: string
  isEditable: boolean
  /** A field that holds a password, also while the page shows it. */
  isSecret?: boolean
  canCut: boolean
  canCopy: boolean
  canPaste: boolean
}

/** It reaches its page, with the frames and workers in it, and refuses the commands that reach beyond. */
export type GuestSession = {
  /**
   * Sends a command to the page, or to the frame or worker whose session "Target.attachedToTarget" told. Text goes to the page's
   * focused field; keys and presses borrow the window's focus until they are released.
   */
  send(method: string, params?: object, session?: string): Promise<unknown>
  onEvent(listener: (method: string, params: unknown, session: string | undefined) => void): () => void
  /** Called once when it ended, by `end` or with its page. */
  onEnd(listener: () => void): () => void
  end(): void
}
