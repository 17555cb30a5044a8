import { randomUUID } from 'node:crypto'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { AppWindow, BootValues, Bounds } from '@tesselwick/desktop/types/windows.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { APP_TABS_KEY, COMPOSE_KEY, ZOOM_KEY } from '../../../src/shared/kept-files.ts'
import { stripShowing, type AppTab, type TabsModel } from '../../../src/shared/kept-tabs.ts'
import { tabHrefOfAsk, type WindowAsk } from '../../../src/shared/window-asks.ts'
import type { WindowCommand } from '../../../src/shared/window-commands.ts'
import { clampZoom } from '../../../src/shared/zoom.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { FIRST_WINDOW_ID, type createKeptState } from '../kept-state/kept-state.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { createAppWindowAsks } from './asks-queue.ts'
import { mergeStrips } from './merge-strips.ts'
import { createOpenAppWindows, type OpenAppWindow } from './open-app-windows.ts'
import type { Placement } from './placement/placement.ts'
import { createTabCarry } from './tab-carry/carry.ts'
import { keepEdits } from './tab-carry/keep-edits.ts'
import { createWindowPages } from './window-pages.ts'

/** How long another window may take to say whether it still has a tab. */
const SHOW_TAB_WAIT_MS = 1000
const FINISH_BEFORE_JOINING_MS = 1000
/** A message of the front window that was on its way has come by then. */
const MERGE_SETTLES_MS = 50

const logger = appLogger.scope('windows')
const capture = captureFor('windows')

type AppWindowsServices = {
  desktop: () => Pick<Desktop, 'windows'>
  bridge: Pick<WindowBridge, 'stateFor' | 'finish'>
  placement: Placement
  keptState: Pick<
    ReturnType<typeof createKeptState>,
    | 'flushKeptState'
    | 'forgetWindowKeptState'
    | 'getKeptState'
    | 'getWindowKeptState'
    | 'keptTabsOf'
    | 'setWindowKeptState'
    | 'tellWindowKeptState'
    | 'windowKeptKeys'
  >
  homeDir: string
  /** What the page of a window knows from the start, by the address at which its tab that is up stood last. */
  bootValues: (href: string | undefined) => BootValues
  /** Settles when the workspace has opened, which pages that load meanwhile wait for. */
  opened?: () => Promise<unknown>
  /** The launch gate's word. */
  windowsMayOpen: () => boolean
  /** First-run setup is drawn over the app window. Its end is heard on "setup.updated". */
  isSetupUp?: () => boolean
  /** Pages of the web in a window that is merged into another are drawn and driven there from then on. */
  handOffGuests?: (from: AppWindow, to: AppWindow) => Promise<void> | void
  /** Whether the person agrees to lose what closes with one of several. */
  mayCloseOne?: (window: AppWindow) => Promise<boolean>
  /** Whether the person may close the last one: the app ends with it. */
  mayCloseLast?: () => Promise<boolean>
  /** The person closed the last one. */
  onLastClosed?: () => void
}

export type AppWindows = ReturnType<typeof createAppWindows>

/** The app windows of the running workspace, and the way to them for whatever is asked from outside. Made once for the process. */
export function createAppWindows(services: AppWindowsServices) {
  const { placement, keptState, homeDir, windowsMayOpen, isSetupUp = () => false } = services
  const windows = createOpenAppWindows({
    ...services,
    bootValues: (id) => services.bootValues(hrefUp(id)),
    isSetupUp,
    mayClose,
    onClosed,
    onFocus: releaseToFront,
  })
  const pages = createWindowPages({
    onGone(windowId) {
      releaseToFront()
      inBackground(tabCarry.pageGone(windowId))
    },
  })
  /** While several windows come back: the id of the one that will stand in front, whether or not it is open yet. */
  let comingToFront: string | undefined
  let waitingForSetup: string[] = []
  let isSwept = false

  const front = () => windows.list()[0]
  function hrefUp(id: string): string | undefined {
    const { selectedId, tabs } = keptState.keptTabsOf(id)
    return tabs.find((tab) => tab.id === selectedId)?.pathname
  }
  function idsToComeBack(): string[] {
    const { open, closed } = placement.rememberedWindowIds()
    return open.length ? open : [closed[0] ?? FIRST_WINDOW_ID]
  }
  /** The answers that are waited for, by window: however often the person closes it meanwhile, one alert asks. */
  const closing = new Map<string, Promise<boolean>>()
  async function mayClose({ id, window }: OpenAppWindow): Promise<boolean> {
    if (windows.list().length > 1) {
      const asked = closing.getOrInsertComputed(id, async () => (await services.mayCloseOne?.(window)) ?? true)
      const isLeft = await asked.finally(() => closing.delete(id))
      if (!isLeft) return false
    }
    // The others may have gone by now.
    return windows.list().length > 1 || ((await services.mayCloseLast?.()) ?? true)
  }
  const isListening = (held: OpenAppWindow | undefined): held is OpenAppWindow => held !== undefined && pages.isListening(held.window)
  const forAsks = () => (comingToFront === undefined ? front() : windows.byId(comingToFront))
  const asks = createAppWindowAsks({
    deliver(ask) {
      const held = forAsks()
      if (held) pages.send(held.window, { type: 'asks', asks: [ask] })
    },
    isHeld: () => isSetupUp() || !isListening(forAsks()),
  })

  /** Another window is in front, or a page went: what waits may have found its window, or has lost it. */
  function releaseToFront() {
    if (isListening(forAsks())) asks.takeOver()
    else asks.stopTaking()
  }
  function onClosed({ id }: OpenAppWindow, gone: string[]) {
    if (comingToFront === id) comingToFront = undefined
    gone.forEach(keptState.forgetWindowKeptState)
    releaseToFront()
    if (!windows.list().length) services.onLastClosed?.()
  }

  /** The strips of the windows that can be asked, in front order. */
  const strips = () =>
    windows
      .list()
      .filter(isListening)
      .map((held) => ({ model: keptState.keptTabsOf(held.id), window: held }))

  /** Has a page do what it put off before its tabs go to another window: that may still change what it keeps. */
  const finish = ({ window }: OpenAppWindow) => settledWithin(services.bridge.finish(window, 'joining'), FINISH_BEFORE_JOINING_MS)

  /** A window that a restart keeps out of sight stays there until the person asks for the app. */
  async function bringForward(held: OpenAppWindow | undefined) {
    if (held && !held.isHeld && held.window.isOpen()) await held.window.focus()
  }
  const inBackground = (work: Promise<unknown>) => void work.catch(capture)

  async function restoreAppWindows(): Promise<void> {
    const ids = idsToComeBack()
    const last = ids.at(-1)!
    if (isSetupUp()) {
      waitingForSetup = ids.slice(0, -1)
      await windows.open(last)
      return
    }
    const takesFocus = !placement.leavesFocus()
    placement.expectWindows(ids.length)
    const opened: OpenAppWindow[] = []
    if (ids.length > 1) comingToFront = last
    for (const id of ids) {
      try {
        // Those behind open first and without the focus, which would else pass through all of them.
        const held = await windows.open(id, { isUnfocused: id !== last })
        void held.ready.then(() => logger.info(`window ${id} ready-to-show`))
        opened.push(held)
      } catch (error) {
        if (id === last) comingToFront = undefined
        if (id === last && !opened.length) throw error
        capture(new Error('A window did not come back', { cause: error }))
      }
    }
    if (ids.length > 1) inBackground(settleFront(opened, takesFocus))
  }

  async function settleFront(opened: OpenAppWindow[], takesFocus: boolean) {
    await Promise.all(opened.map(({ ready }) => ready))
    comingToFront = undefined
    if (takesFocus) await bringForward(opened.at(-1))
    releaseToFront()
  }

  async function openNewAppWindow(tabs: readonly AppTab[] = [], place: { bounds?: Bounds } = {}): Promise<AppWindow | undefined> {
    const model: TabsModel = { recentlyClosed: [], selectedId: tabs[0]?.id ?? null, tabs: tabs.slice() }
    return openWindowWith(tabs.length ? { [APP_TABS_KEY]: model } : {}, place)
  }

  /** A new window that begins with these values in its own file. */
  async function openWindowWith(kept: Record<string, unknown>, { bounds }: { bounds?: Bounds }): Promise<AppWindow | undefined> {
    if (isSetupUp() || !windowsMayOpen()) return undefined
    const id = randomUUID()
    for (const [key, value] of Object.entries(kept)) keptState.setWindowKeptState(id, key, value)
    return (await windows.open(id, { bounds: bounds ?? (await placement.cascadedBounds(front()?.window)) })).window
  }

  /** With `after`, only a window that was closed later than that: the asking window has something of its own to reopen. */
  async function reopenClosedAppWindow(after?: number): Promise<boolean> {
    const [id] = placement.rememberedWindowIds().closed
    if (id === undefined || isSetupUp() || !windowsMayOpen()) return false
    if (after !== undefined && (placement.closedAt(id) ?? 0) < after) return false
    await windows.open(id)
    return true
  }

  async function mergeAllWindows(): Promise<void> {
    const into = front()
    if (!isListening(into)) return
    const others = windows.list().filter((one) => one !== into)
    await Promise.all(others.map(finish))
    if (!isListening(into)) return
    const merging = others.filter(({ window }) => window.isOpen())
    if (!merging.length) return
    await Promise.all(merging.map((one) => keepEdits(one, { keptState, pages })))
    if (!keepMerged(into, merging)) return
    await new Promise((resolve) => setTimeout(resolve, MERGE_SETTLES_MS))
    // A change that the front window made at the same moment stands in place of what it was told.
    const tabs = merging.flatMap(({ id }) => keptState.keptTabsOf(id).tabs)
    const kept = new Set(keptState.keptTabsOf(into.id).tabs.map(({ id }) => id))
    if (tabs.length && !tabs.some(({ id }) => kept.has(id)) && !keepMerged(into, merging)) return
    await Promise.all(merging.map(async ({ window }) => services.handOffGuests?.(window, into.window)))
    for (const held of merging) held.isEmptied = true
    await Promise.all(merging.map(({ window }) => window.close()))
    await bringForward(into)
  }

  /** Answers whether the front window holds what the others keep, and the disk too: their own files go next. */
  function keepMerged(into: OpenAppWindow, merging: readonly OpenAppWindow[]): boolean {
    const keptOf = ({ id }: OpenAppWindow) => ({
      model: keptState.keptTabsOf(id),
      floats: keptState.getWindowKeptState(id, COMPOSE_KEY),
    })
    const before = keptOf(into)
    const merged = mergeStrips(before, merging.map(keptOf))
    const keep = ({ model, floats }: typeof before) => {
      keptState.setWindowKeptState(into.id, APP_TABS_KEY, model)
      keptState.setWindowKeptState(into.id, COMPOSE_KEY, floats)
    }
    keep(merged)
    if (!keptState.flushKeptState()) {
      keep(before)
      logger.warn('The windows were not merged: what they keep could not be written')
      return false
    }
    keptState.tellWindowKeptState(into.id, into.window, APP_TABS_KEY, merged.model)
    keptState.tellWindowKeptState(into.id, into.window, COMPOSE_KEY, merged.floats)
    return true
  }

  async function showFromOutside(asked: readonly WindowAsk[], comeForward: () => void): Promise<void> {
    if (!asked.length) return
    const open = strips()
    const holding = asked.map((ask) => {
      const href = isSetupUp() ? undefined : tabHrefOfAsk(ask)
      return href === undefined ? undefined : stripShowing(href, open, homeDir)
    })
    const first = holding[0]
    if (first) await bringForward(first)
    else comeForward()
    for (const [index, ask] of asked.entries()) {
      const held = holding[index] ?? first
      if (!held || !pages.send(held.window, { type: 'asks', asks: [ask] })) asks.ask(ask)
    }
    if (!windows.list().length && windowsMayOpen()) await restoreAppWindows()
  }

  async function showInOtherWindow(href: string, asking: string | undefined): Promise<boolean> {
    if (isSetupUp()) return false
    const others = strips().filter(({ window }) => window.window.id !== asking)
    const held = stripShowing(href, others, homeDir)
    if (!held || (await pages.ask(held.window, { type: 'showTab', href }, SHOW_TAB_WAIT_MS)) !== true) return false
    await bringForward(held)
    return true
  }

  /** A window's page is up: what it is to put up. Asks that are meant for a window that still loads wait for that one. */
  function takePendingAppWindowAsks(windowId: string): WindowAsk[] {
    const meantFor = forAsks()
    return meantFor?.window.id === windowId || isListening(meantFor) ? asks.take() : []
  }

  async function afterSetup() {
    if (isSetupUp()) return
    for (const id of waitingForSetup.splice(0)) await windows.open(id, { isBehind: true })
    releaseToFront()
  }
  publisher.subscribe('setup.updated', () => inBackground(afterSetup()))

  const tabCarry = createTabCarry({
    windows: () => windows.list().filter(isListening),
    pages,
    keptState,
    placement,
    zoom: () => clampZoom(keptState.getKeptState('view', ZOOM_KEY)),
    openWindow: (kept, bounds) => openWindowWith(kept, bounds ? { bounds } : {}),
    finish,
    async closeEmptied(held) {
      held.isEmptied = true
      await held.window.close()
    },
  })

  return {
    /** Takes tabs from window to window. */
    tabCarry,
    restoreAppWindows,
    openNewAppWindow,
    reopenClosedAppWindow,
    mergeAllWindows,
    showFromOutside,
    showInOtherWindow,
    takePendingAppWindowAsks,
    /** The asks that wait for a window, in order. */
    waitingAsks: asks.waiting,
    /** For the window in front, or the next one that opens. */
    ask: (ask: WindowAsk): void => asks.ask(ask),
    /** The person asked for the app: its front window comes forward, and one opens when there is none. */
    async comeForward(): Promise<void> {
      for (const held of windows.list()) held.isHeld = false
      if (front()) await bringForward(front())
      else if (windowsMayOpen()) await restoreAppWindows()
    },
    canMerge: () => windows.list().length > 1,
    canReopen: () => placement.rememberedWindowIds().closed.length > 0,
    /** For the bridge: under which id the window's own state lies. */
    idOf: ({ id }: Pick<AppWindow, 'id'>): string | undefined => windows.byWindow(id)?.id,
    /** Where the window's tab that is up stood last. */
    hrefUpIn(window: Pick<AppWindow, 'id'>): string | undefined {
      const id = windows.byWindow(window.id)?.id
      return id === undefined ? undefined : hrefUp(id)
    },
    /** The same for the windows that the app was left with, the one in front first. */
    hrefsToComeBack: (): string[] =>
      idsToComeBack()
        .toReversed()
        .flatMap((id) => hrefUp(id) ?? []),
    /** The app window with the focus. */
    focused: (): AppWindow | undefined => {
      const focused = services.desktop().windows.inFront()
      return focused && windows.byWindow(focused.id)?.window
    },
    windowOf: (windowId: string | undefined): AppWindow | undefined => windows.byWindow(windowId)?.window,
    list: (): AppWindow[] => windows.list().map(({ window }) => window),
    /** Asks the page first to finish what it put off, as when the person closes the window. */
    close: async (window: AppWindow): Promise<void> => {
      const held = windows.byWindow(window.id)
      await (held ? windows.closeFinished(held) : window.close())
    },
    pages,
    /** What a window's page reads: first what waited for it, then every command. */
    commandsFor: (windowId: string, signal: AbortSignal): AsyncGenerator<WindowCommand, void, void> =>
      pages.commandsFor(
        windowId,
        () => {
          const taken = takePendingAppWindowAsks(windowId)
          return taken.length ? [{ type: 'asks', asks: taken }] : []
        },
        signal,
      ),
    /** True for the first window of the launch that asks: it clears out drafts that nothing keeps. */
    takeLaunchSweep(): boolean {
      const isFirst = !isSwept
      isSwept = true
      return isFirst
    },
    /** The browser ended by itself. Once a new one runs, `restoreAppWindows` brings the windows back. */
    reset: (): void => windows.reset(),
    /** Before the app ends: the windows that are open now are those that come back. */
    leave: (): Promise<void> => windows.leave(),
  }
}
