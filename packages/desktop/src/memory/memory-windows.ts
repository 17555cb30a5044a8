/*
 * Plays the app's windows and their pages without a browser. The outer function keeps the list of
 * open windows and which one is in front; each window keeps its own place, boot values and ports,
 * and reports to the outer one through a `Room`. A page's ports and asks travel through the room
 * to the listeners and handlers that the app set on the bridge. Values between page and app pass
 * through JSON, so neither side shares objects with the other.
 */
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Bridge, Port } from '../types/bridge.ts'
import type { AppWindow, BootValues, Bounds, WindowEvents, WindowOptions, WindowState } from '../types/windows.ts'
import { createPorts, type PagePort } from './memory-ports.ts'
import { PICTURE } from './picture.ts'
import { rethrow } from './rethrow.ts'
import { keepHandlers } from '../last-handler.ts'

/** A window's page, played by the test. */
type MemoryPage = {
  /** The path, query and fragment of the address. */
  path: string
  /** The boot values of the page's last load. */
  boot(): Promise<BootValues>
  openPort(name?: string): PagePort
  /** Throws what the handler throws. */
  askSync(name: string, value?: unknown): unknown
  /** Plays the page's scripts for `run`. Without it, every expression returns undefined. */
  onRun(evaluate: (expression: string) => unknown): void
}

export type MemoryWindow = AppWindow & {
  page: MemoryPage
  /** The person closes the window. Returns false if the app keeps it open. */
  closeByPerson(): boolean
  /** The person moves the window or changes its state. */
  move(place: { bounds?: Partial<Bounds>; state?: WindowState }): void
  blur(): void
  crash(): void
  hang(stack?: string): void
  answerAgain(): void
}

const FIRST_PLACE: Bounds = { left: 0, top: 0, width: 1200, height: 800 }

export function createMemoryWindows() {
  const news = createPublisher<{ opened: AppWindow; outside: { address: string; window: AppWindow | undefined } }>(rethrow)
  const ports = createPublisher<Record<string, { window: AppWindow; port: Port }>>(rethrow)
  const handlers = keepHandlers<(value: unknown, window: AppWindow) => unknown>()
  // Ordered by last focus, the most recent first; `list` shows this order.
  let open: Held[] = []
  let inFront: Held | undefined
  let lastNumber = 0

  const room: Room = {
    connected: (window, port, name) => ports.publish(name, { window, port }),
    ask(window, name, value) {
      const handler = handlers.get(name)
      if (!handler) throw new Error(`Nobody answers the ask "${name}"`)
      return handler(value, window)
    },
    focused(held) {
      // Focusing the window already in front publishes nothing.
      if (inFront === held) return
      const before = inFront
      // Set before anyone is told, so listeners that ask `inFront` get the new window. The old one
      // hears `blur` before the new one hears `focus`.
      inFront = held
      if (held) open = [held, ...open.filter((one) => one !== held)]
      before?.tell('blur', undefined)
      held?.tell('focus', undefined)
    },
    isInFront: (held) => inFront === held,
    closed(held) {
      open = open.filter((one) => one !== held)
      // No other window moves up: nothing is in front until one is focused.
      if (inFront === held) inFront = undefined
    },
  }

  const bridge: Bridge = {
    // A port opened without a name is published under the empty name, which is also the default
    // here.
    onPort: (listener, name = '') => ports.subscribe(name, ({ window, port }) => listener(window, port)),
    answerSync: handlers.set,
  }
  return {
    bridge,
    windows: {
      async open(options: WindowOptions) {
        const held = createWindow(`window-${++lastNumber}`, options, room)
        // A window opened without focus goes to the end: with `a` open, `b` gives `[a, b]`,
        // otherwise `[b, a]`.
        open = options.focus === false ? [...open, held] : [held, ...open]
        if (options.focus !== false) room.focused(held)
        news.publish('opened', held.window)
        // Waits for the boot values, so code that directly awaits `open` can still subscribe to
        // `ready` in time. `held.tell` drops the event if the window has ended by then.
        void held.window.page.boot().then(() => held.tell('ready', undefined))
        return held.window
      },
      list: () => open.map(({ window }) => window),
      inFront: () => inFront?.window,
      on: <Name extends 'opened' | 'outside'>(name: Name, listener: (event: WindowsNews[Name]) => void) => news.subscribe(name, listener),
      goOutside: (address: string, window?: AppWindow) => news.publish('outside', { address, window }),
    },
    /** Ends all windows as when the browser ends: none publishes "closed". */
    endAll: () => {
      for (const one of open.slice()) one.end()
    },
  }
}
type WindowsNews = { opened: AppWindow; outside: { address: string; window: AppWindow | undefined } }

type Room = {
  connected(window: AppWindow, port: Port, name: string): void
  ask(window: AppWindow, name: string, value: unknown): unknown
  focused(held: Held | undefined): void
  isInFront(held: Held): boolean
  closed(held: Held): void
}
type Held = {
  window: MemoryWindow
  tell<Name extends keyof WindowEvents>(name: Name, value: WindowEvents[Name]): void
  end(): void
}

function createWindow(id: string, options: WindowOptions, room: Room): Held {
  const news = createPublisher<WindowEvents>(rethrow)
  let place = { bounds: { ...FIRST_PLACE, ...options.bounds }, state: options.state ?? ('normal' as WindowState) }
  // `values` are for the next load, `loaded` belong to the current one. `setBootValues` changes
  // only the former, and `reload` takes them over.
  let values = Promise.resolve(options.bootValues)
  let loaded = values
  let isOpen = true
  let pagePorts: PagePort[] = []
  let evaluate: (expression: string) => unknown = () => undefined

  function closePorts() {
    // `splice(0)` empties the list first, so no port is closed twice by a later call.
    for (const port of pagePorts.splice(0)) port.close()
  }
  function moveTo(next: Partial<typeof place>) {
    const before = JSON.stringify(place)
    place = { ...place, ...next }
    // Published only for a real change, and as a copy, so listeners can't alter the window's own
    // place.
    if (JSON.stringify(place) !== before) news.publish('moved', structuredClone(place))
  }
  function end() {
    if (!isOpen) return
    // Cleared first, so a call that comes back here during the steps below does nothing.
    isOpen = false
    closePorts()
    room.closed(held)
  }
  async function close() {
    if (!isOpen) return
    // `end` alone is silent, for when everything ends at once; `closed` is published here, at most
    // once per window.
    end()
    news.publish('closed', undefined)
  }
  const show = async () => {
    // Only a minimized window changes; a maximized one stays as it is.
    if (place.state === 'minimized') moveTo({ state: 'normal' })
  }

  const page: MemoryPage = {
    path: options.path ?? '/',
    boot: async () => carry(await loaded) as BootValues,
    openPort(name = '') {
      if (!isOpen) throw new Error('The window is closed')
      const { main, page: own } = createPorts()
      pagePorts = [...pagePorts, own]
      room.connected(window, main, name)
      return own
    },
    // Both the question and the answer are copied, and an error from the handler goes straight to
    // the page.
    askSync: (name, value) => carry(room.ask(window, name, carry(value))),
    onRun(next) {
      evaluate = next
    },
  }
  const window: MemoryWindow = {
    id,
    page,
    isOpen: () => isOpen,
    show,
    async focus() {
      await show()
      // The window may have been closed during the wait above, and must then not come to the
      // front.
      if (isOpen) room.focused(held)
    },
    bounds: async () => ({ ...place.bounds }),
    // Missing sides keep their values, and the window returns to the normal state. `move` below
    // keeps the state unless given one.
    setBounds: async (bounds) => moveTo({ bounds: { ...place.bounds, ...bounds }, state: 'normal' }),
    state: async () => place.state,
    setState: async (state) => moveTo({ state }),
    picture: async () => PICTURE,
    // A result of null comes back as undefined.
    run: async (expression) => carry((await evaluate(expression)) ?? undefined),
    async setBootValues(next) {
      values = Promise.resolve(next)
    },
    async reload() {
      // The old page's ports end before the new load begins, and `ready` follows once its boot
      // values are there.
      closePorts()
      loaded = values
      await loaded
      news.publish('ready', undefined)
    },
    handFiles: async () => {},
    edit: async () => {},
    openDeveloperTools: async () => {},
    close,
    answerChord: (answer) => answer(),
    whileDrawing: (work) => work(),
    on: (name, listener) => news.subscribe(name, listener),
    closeByPerson() {
      let isHeld = false
      news.publish('closing', {
        hold() {
          isHeld = true
        },
      })
      // Listeners must call `hold` while `closing` is being published; a later call has no effect.
      if (!isHeld) void close()
      return !isHeld
    },
    move: ({ bounds, state = place.state }) => moveTo({ bounds: { ...place.bounds, ...bounds }, state }),
    blur() {
      if (room.isInFront(held)) room.focused(undefined)
    },
    crash() {
      // The ports are lost but the window stays open, so the app can reload it.
      closePorts()
      news.publish('crashed', { reason: 'crashed', exitCode: 11 })
    },
    hang: (stack = '') => news.publish('hung', { stack, stackMs: 0 }),
    answerAgain: () => news.publish('answering', undefined),
  }
  const held: Held = { window, end, tell: (name, value) => isOpen && news.publish(name, value) }
  return held
}

/** Returns a value as it arrives on the other side, after a trip through JSON. */
function carry(value: unknown): unknown {
  // JSON has no undefined, and parsing it would throw, so it passes as it is. Other values change
  // as JSON changes them: a `Date` arrives as a string.
  return value === undefined ? undefined : (JSON.parse(JSON.stringify(value)) as unknown)
}
