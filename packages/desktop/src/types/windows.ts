import type { On } from './events.ts'
import type { PageEnd } from './health.ts'

/** In the screen's own units, from the top left corner of the main screen. */
export type Bounds = { left: number; top: number; width: number; height: number }
export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

/** The values that the page finds as `boot` before its first script runs. Anything that JSON can hold. */
export type BootValues = Record<string, unknown>

export type WindowOptions = {
  /** The path, query and fragment below the interface's root, "/" by default. Every path leads to the same page. */
  path?: string
  bounds?: Partial<Bounds>
  state?: WindowState
  /** Whether the window takes the focus; true by default. */
  focus?: boolean
  /** With a promise, the window can be created while the values are still being gathered. Its page waits for them. */
  bootValues: BootValues | Promise<BootValues>
}

/** Whether the browser draws buttons at the start and at the end of a window's bar, in the direction in which its own language runs. */
export type WindowButtons = { start: boolean; end: boolean }

export type Windows = {
  /** Resolves as soon as the window exists. Its page is still loading (event "ready"). */
  open(options: WindowOptions): Promise<AppWindow>
  /** The open windows, the most recently focused one first. */
  list(): AppWindow[]
  /** The window that has the focus. */
  inFront(): AppWindow | undefined
  on: On<{
    opened: AppWindow
    /** A page tried to navigate to, or to open, an address outside the app. The window stayed where it was. */
    outside: { address: string; window: AppWindow | undefined }
  }>
}

type EditAction = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'

export type AppWindow = {
  readonly id: string
  isOpen(): boolean
  /** Restores a minimised window. */
  show(): Promise<void>
  /** Shows the window and brings it to the front. */
  focus(): Promise<void>
  bounds(): Promise<Bounds>
  setBounds(bounds: Partial<Bounds>): Promise<void>
  state(): Promise<WindowState>
  setState(state: WindowState): Promise<void>
  /** A PNG of the page or of an area of it, even while the window is minimised. */
  picture(area?: Bounds): Promise<Uint8Array>
  /**
   * Runs an expression in the page, once there is one. Awaits a promise, and returns the value as JSON carries it. Rejects with what the
   * expression throws.
   */
  run(expression: string): Promise<unknown>
  /** The values for the page's next load. */
  setBootValues(values: BootValues): Promise<void>
  reload(): Promise<void>
  /**
   * Gives the page files and folders of this computer, which it finds under the key (`filesAtHand`). If the page drags them, other programs
   * receive the files themselves.
   */
  handFiles(key: number, paths: string[]): Promise<void>
  /**
   * Runs an editing command in whatever has the keyboard focus, even a guest, as if the person had pressed its keys. "paste" inserts
   * everything on the clipboard, including files.
   */
  edit(action: EditAction): Promise<void>
  /** Opens the browser's developer tools for the window's page, in a window of their own. */
  openDeveloperTools(): Promise<void>
  /** Closes the window without asking anybody. Resolves when it is gone. */
  close(): Promise<void>
  /**
   * Answers a chord that the person pressed in the page. The keys that they press next wait for that, and then go to whatever has the
   * focus.
   */
  answerChord(answer: () => Promise<void>): Promise<void>
  /** While `work` runs, the page keeps drawing even if the window is minimised. */
  whileDrawing<Value>(work: () => Promise<Value>): Promise<Value>
  on: On<WindowEvents>
}

export type WindowEvents = {
  /** The page has loaded. Published again after each reload. */
  ready: void
  /**
   * The person closes the window. A listener that calls `hold` synchronously keeps it open, and must call `close` when it is done. The
   * browser only asks if the person has used the page.
   */
  closing: { hold(): void }
  /** A key of the browser's would have loaded the page anew. It stays as it is. */
  reloadRefused: void
  /** Not published when the whole browser ended. The desktop's "gone" reports that. */
  closed: void
  focus: void
  blur: void
  /** The window's position, size or state has changed. */
  moved: { bounds: Bounds; state: WindowState }
  /** The page's process has ended. The window still exists, and `reload` brings the page back. */
  crashed: PageEnd
  /**
   * The page hasn't answered for a few seconds. `stack` says where it is busy, if that could be read, and `stackMs` how long the reading
   * took.
   */
  hung: { stack: string; stackMs: number }
  /** A hung page answers again. */
  answering: void
}
