import type { On } from './events.ts'
import type { PageEnd } from './health.ts'

/** In the screen's own units, from the top left corner of the main screen. */
export type Bounds = { left: number; top: number; width: number; height: number }
export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

/** The values that the page finds as `boot` before its first script runs. Anything that JSON can hold. */
export type BootValues = Record<string, unknown>

export type WindowOptions = {
  /** The path, query and fragment below the interface's root, "/" by default. Every path leads to `index.html`. */
  path?: string
  bounds?: Partial<Bounds>
  state?: WindowState
  /** Whether the window takes the focus; true by default. */
  focus?: boolean
  /** With a promise, the window can be created while the values are still being gathered. Its page waits for them. */
  bootValues: BootValues | Promise<BootValues>
}

export type Windows = {
  /** Answers as soon as the window exists; its page still loads (event "ready"). */
  open(options: WindowOptions): Promise<AppWindow>
  /** The open windows, the one last in front first. */
  list(): AppWindow[]
  /** The window that has the focus. */
  inFront(): AppWindow | undefined
  on: On<{
    opened: AppWindow
    /** A page wanted to go to, or to open, an address outside the app. The window stayed where it was. */
    outside: { address: string; window: AppWindow | undefined }
  }>
}

type EditAction = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'

export type AppWindow = {
  readonly id: string
  isOpen(): boolean
  /** Brings a minimised window back. */
  show(): Promise<void>
  /** Shows the window and puts it in front. */
  focus(): Promise<void>
  bounds(): Promise<Bounds>
  setBounds(bounds: Partial<Bounds>): Promise<void>
  state(): Promise<WindowState>
  setState(state: WindowState): Promise<void>
  /** A PNG of the page or of an area of it, also while the window is minimised. */
  picture(area?: Bounds): Promise<Uint8Array>
  /**
   * Runs an expression in the page, once there is one, waits for a promise, and answers its value as JSON carries it.
   * Rejects with what it throws.
   */
  run(expression: string): Promise<unknown>
  /** The values for the page's next load. */
  setBootValues(values: BootValues): Promise<void>
  reload(): Promise<void>
  /**
   * Hands the page files and folders of this computer, which it finds by the key (`filesAtHand`). On a drag of its own they reach other
   * programs as themselves.
   */
  handFiles(key: number, paths: string[]): Promise<void>
  /**
   * Has whatever has the keyboard, a guest too, do what the person's keys for it do. A "paste" brings all that is on the clipboard, files too.
   */
  edit(action: EditAction): Promise<void>
  /** Shows the browser's tools for the window's page, in a window of their own. */
  openDeveloperTools(): Promise<void>
  /** Closes the window without asking anybody; answers when it is gone. */
  close(): Promise<void>
  /** The person's next keys wait until a chord that they pressed in the page is answered, and go to what has the keyboard then. */
  answerChord(answer: () => Promise<void>): Promise<void>
  /** While `work` runs, the page goes on drawing even if the window is minimised. */
  whileDrawing<Value>(work: () => Promise<Value>): Promise<Value>
  on: On<WindowEvents>
}

export type WindowEvents = {
  /** The page has loaded; again after each reload. */
  ready: void
  /**
   * The person closes the window. A listener that calls `hold` at once keeps it open, and closes it with `close`
   * when it is done. The browser only asks once the person has used the page.
   */
  closing: { hold(): void }
  /** Not told when the whole browser ended: that is the desktop's "gone". */
  closed: void
  focus: void
  blur: void
  /** Place, size or state changed. */
  moved: { bounds: Bounds; state: WindowState }
  /** The page's process ended. The window is still there: `reload` brings the page back. */
  crashed: PageEnd
  /** The page has not answered for a few seconds; `stack` says where it is busy, where that can be seen, and `stackMs` how long that took. */
  hung: { stack: string; stackMs: number }
  /** A hung page answers again. */
  answering: void
}
