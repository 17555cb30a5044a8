import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { AppWindow, BootValues, Bounds } from '@tesselwick/desktop/types/windows.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { watchWindowPage } from './page/watch-window-page.ts'
import type { Placement, TrackedBounds } from './placement/placement.ts'

const logger = appLogger.scope('windows')

const FIRST_SIZE = { width: 1280, height: 800 }
/** How long the page of a closing window may take to finish what it postponed. */
const FINISH_BEFORE_CLOSING_MS = 3000
const PLACES_BEFORE_LEAVING_MS = 500
const SAVE_ORDER_AFTER_MS = 500

export type OpenAppWindow = {
  /** Identifies the window's stored state, even while it is closed. */
  readonly id: string
  readonly window: AppWindow
  readonly tracked: TrackedBounds
  /** Whether the window stays hidden after a restart until the person asks for it. */
  isHeld: boolean
  /** Whether the window's tabs went to another one, so that it shouldn't be restored. */
  isEmptied: boolean
  /** Settles when the window's page has loaded or is gone. */
  readonly ready: Promise<void>
}

type OpenWindowsServices = {
  desktop: () => Pick<Desktop, 'windows'>
  bridge: Pick<WindowBridge, 'stateFor' | 'finish'>
  placement: Placement
  /** Returns what an app window's page knows from the start. */
  bootValues: (id: string) => BootValues
  /** Settles when the workspace has opened. Pages load meanwhile, but their scripts wait for it. */
  opened?: () => Promise<unknown>
  isSetupUp: () => boolean
  /** Whether the person may close this window now. */
  mayClose: (window: OpenAppWindow) => Promise<boolean>
  /** Called when a window has closed. `gone` lists the windows that can no longer be reopened. */
  onClosed: (closed: OpenAppWindow, gone: string[]) => void
  onFocus: (window: OpenAppWindow) => void
}

/** Keeps the list of open app windows, the front one first, and opens and closes them. */
export function createOpenAppWindows(services: OpenWindowsServices) {
  const { placement, bridge } = services
  const opening = new Map<string, Promise<OpenAppWindow>>()
  let inFrontOrder: OpenAppWindow[] = []
  let orderTimer: NodeJS.Timeout | undefined
  let isLeaving = false
  let tokens = 0

  const changed = () => {
    publisher.publish('windows.changed', null)
    publisher.publish('browser.targets-changed', null)
  }
  function toFront(held: OpenAppWindow) {
    inFrontOrder = [held, ...inFrontOrder.filter((one) => one !== held)]
  }
  /** Saves the order of the windows after a delay, so that switching back and forth is written only once. */
  function saveOrder() {
    clearTimeout(orderTimer)
    orderTimer = undefined
    if (inFrontOrder.length && !isLeaving) placement.rememberFrontOrder(inFrontOrder.map(({ id }) => id).toReversed())
  }

  async function bootValuesFor(id: string): Promise<BootValues> {
    await services.opened?.()
    return { ...services.bootValues(id), windowState: bridge.stateFor(id) }
  }

  async function openNow(id: string, { bounds, isBehind = false, isUnfocused = isBehind }: OpenOptions): Promise<OpenAppWindow> {
    const place = bounds ? { bounds, isMaximized: false, isCertain: true } : await placement.getWindowState(id, FIRST_SIZE)
    const { state, focus, isHeld } = placement.putOnScreen(place.isMaximized)
    const window = await services.desktop().windows.open({
      path: createBaseURL(),
      bounds: place.bounds,
      ...(state && { state }),
      focus: focus && !isUnfocused,
      bootValues: bootValuesFor(id),
    })
    const gone = Promise.withResolvers<void>()
    window.on('ready', gone.resolve)
    const at = { bounds: { left: 0, top: 0, ...place.bounds }, state: state ?? 'normal' }
    const tracked = placement.trackWindowBounds(window, id, { at, isHeld: services.isSetupUp })
    const held: OpenAppWindow = { id, window, tracked, isHeld, isEmptied: false, ready: gone.promise }
    window.on('closed', () => {
      gone.resolve()
      close(held)
    })
    window.on('closing', (event) => {
      event.hold()
      void closeFinished(held)
    })
    window.on('focus', () => {
      held.isHeld = false
      toFront(held)
      orderTimer ??= setTimeout(saveOrder, SAVE_ORDER_AFTER_MS).unref()
      services.onFocus(held)
      publisher.publish('window.focus-changed', null)
    })
    window.on('blur', () => publisher.publish('window.focus-changed', null))
    watchWindowPage(window, { logger, capture: captureFor('windows') })

    const before = inFrontOrder[0]
    toFront(held)
    placement.rememberWindowInFront(id)
    if (isBehind && before) {
      toFront(before)
      saveOrder()
    }
    changed()
    // The first window opens before the screens are known, so correct its place afterwards.
    if (!place.isCertain) void settle(held, at.bounds)
    return held
  }

  async function settle({ id, window, tracked, ready }: OpenAppWindow, opened: Bounds) {
    try {
      let place = await placement.getWindowState(id, FIRST_SIZE)
      if (!place.isCertain) {
        await ready
        place = await placement.getWindowState(id, FIRST_SIZE)
      }
      const { bounds, isMaximized, isCertain } = place
      const isMoved = (['left', 'top', 'width', 'height'] as const).some((side) => (bounds[side] ?? opened[side]) !== opened[side])
      if (!isCertain || !isMoved || (await window.state()) === 'minimized') return
      await window.setBounds(bounds)
      if (isMaximized) await window.setState('maximized')
      await tracked.refresh()
    } catch (error) {
      if (window.isOpen()) logger.warn(`The place of window ${id} could not be settled`, error)
    }
  }

  /** Closes a window because the person wants to, after its page has finished what it postponed. */
  async function closeFinished(held: OpenAppWindow) {
    const { window, tracked } = held
    if (!(await services.mayClose(held))) return
    await settledWithin(Promise.all([bridge.finish(window, `closing-${++tokens}`), tracked.refresh()]), FINISH_BEFORE_CLOSING_MS)
    await window.close()
  }

  function close(held: OpenAppWindow) {
    if (!inFrontOrder.includes(held)) return
    inFrontOrder = inFrontOrder.filter((one) => one !== held)
    if (isLeaving) return
    if (held.isEmptied) placement.forgetWindow(held.id)
    services.onClosed(held, held.isEmptied ? [held.id] : placement.rememberWindowClosed(held.id))
    changed()
  }

  return {
    list: (): readonly OpenAppWindow[] => inFrontOrder,
    byId: (id: string) => inFrontOrder.find((one) => one.id === id),
    byWindow: (windowId: string | undefined) => inFrontOrder.find(({ window }) => window.id === windowId),
    /** Opens a window. If it is already open or opening, returns that one. */
    async open(id: string, options: OpenOptions = {}): Promise<OpenAppWindow> {
      const known = inFrontOrder.find((one) => one.id === id) ?? opening.get(id)
      if (known) return known
      const opened = openNow(id, options).finally(() => opening.delete(id))
      opening.set(id, opened)
      return opened
    },
    closeFinished,
    /** Clears the list, because a new browser has none of the previous one's windows. Their stored state remains. */
    reset() {
      clearTimeout(orderTimer)
      orderTimer = undefined
      inFrontOrder = []
    },
    /** Call this when the app ends. Windows that close from now on still count as open, so that they are restored. */
    async leave() {
      saveOrder()
      isLeaving = true
      await settledWithin(Promise.all(inFrontOrder.map(({ tracked }) => tracked.refresh())), PLACES_BEFORE_LEAVING_MS)
    },
  }
}
type OpenOptions = {
  bounds?: Bounds
  isBehind?: boolean
  /** Whether to open without the focus, because another window follows that will take it. */
  isUnfocused?: boolean
}

/** Returns the path of the one page that every window loads. The fragment selects the screen. */
const createBaseURL = (fragment = ''): string => (fragment ? `/#${fragment.replace(/^#/, '')}` : '/')
