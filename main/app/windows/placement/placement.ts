import type { Screen, System } from '@tesselwick/desktop/types/system.ts'
import type { AppWindow, Bounds, WindowState } from '@tesselwick/desktop/types/windows.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import {
  bestScreenFor,
  cascadedFrom,
  getDefaultState,
  isWindowWithinBounds,
  keepBoundsOnScreen,
  screenNearest,
  shrinkBelowAutoMaximize,
  type Size,
} from './screen-places.ts'
import { createWindowStateStore, type WindowStateStore } from './window-state-store.ts'

/** A burst of moves and resizes is written once it has held still for this long. */
const SAVE_AFTER_MS = 500

/** How the windows come back after a restart that the app made by itself. */
export type RelaunchView = 'front' | 'hidden' | 'minimized'

export type PlacementOptions = {
  /** Where this computer keeps the state of the workspace's windows. */
  folder: string
  system: () => Pick<System, 'screens' | 'pointer'> | undefined
  logger: Pick<Logger, 'warn'>
  relaunchView?: RelaunchView
  /** Rebuilding restarts the app again and again while its developer works in other programs. */
  isDevelopment?: boolean
  platform?: NodeJS.Platform
  environment?: Record<string, string | undefined>
  now?: () => number
}

/** Where a window opens. Before there is any page nobody can say which screens exist: then the place is to be asked for again. */
type OpeningPlace = { bounds: Size & Partial<Bounds>; isMaximized: boolean; isCertain: boolean }

type WindowPlace = { bounds: Bounds; state: WindowState }

export type TrackedBounds = {
  /** Where the window last was as an ordinary, visible one. */
  readonly lastVisibleBounds: Bounds
  saveNow(): void
  saveSoon(): void
  /** Asks the window itself first: dragging it by its bar is not always told. */
  refresh(): Promise<void>
}

export type Placement = Omit<WindowStateStore, 'placeOf'> & {
  /** How the next window comes up in this run. The system has no hidden windows: what is to stay out of sight is minimised. */
  putOnScreen(isMaximized?: boolean): { state?: WindowState; focus: boolean; isHeld: boolean }
  /** A restart's view goes for this many windows. */
  expectWindows(count: number): void
  /** Whether this run's windows come up without taking the focus from other programs. */
  leavesFocus(): boolean
  getWindowState(name: string, firstSize: Size): Promise<OpeningPlace>
  /** `at` is how the window opened: its bounds as an ordinary window, whatever its state. */
  trackWindowBounds(window: AppWindow, name: string, options: { at: WindowPlace; isHeld?: () => boolean }): TrackedBounds
  /** Where a window stands that the person opens anew over another. */
  cascadedBounds(front: AppWindow | undefined): Promise<Bounds | undefined>
  keepBoundsOnScreen(bounds: Bounds): Promise<Bounds>
  /** What windows may use of the screen nearest to a point. */
  workAreaAt(point: { x: number; y: number }): Promise<Bounds | undefined>
  /** Some displays let no program say where its windows stand. */
  canPlaceWindows: boolean
}

export function createPlacement(options: PlacementOptions): Placement {
  const { folder, system, logger, isDevelopment = false, platform = process.platform, environment = process.env, now } = options
  const { placeOf, ...store } = createWindowStateStore({ folder, logger, now })
  /** By screen: what a maximised window fills is what the desktop really lets a window have. */
  const learnedWorkAreas = new Map<string, Bounds>()
  let known: Screen[] = []
  let view = options.relaunchView
  let windowsOfView = 1

  async function screens(): Promise<Screen[]> {
    try {
      known = (await system()?.screens()) ?? known
    } catch {
      // Without an open page nobody can tell.
    }
    return known
  }

  function shrink(bounds: Bounds): Bounds {
    const screen = platform === 'linux' ? bestScreenFor(bounds, known) : undefined
    return screen ? shrinkBelowAutoMaximize(bounds, learnedWorkAreas.get(screen.id) ?? screen.workArea) : bounds
  }

  return {
    ...store,
    canPlaceWindows: platform !== 'linux' || !environment.WAYLAND_DISPLAY,
    expectWindows(count) {
      windowsOfView = count
    },
    leavesFocus: () => view !== undefined || isDevelopment,
    putOnScreen(isMaximized = false) {
      const shownAs = view
      if (--windowsOfView <= 0) view = undefined
      if (shownAs === 'hidden' || shownAs === 'minimized') return { state: 'minimized', focus: false, isHeld: shownAs === 'hidden' }
      return { ...(isMaximized && { state: 'maximized' }), focus: shownAs !== 'front' && !isDevelopment, isHeld: false }
    },
    async getWindowState(name, firstSize) {
      const [found, pointer] = await Promise.all([
        screens(),
        system()
          ?.pointer()
          .catch(() => undefined),
      ])
      const { bounds: remembered, isMaximized = false } = placeOf(name) ?? {}
      const isCertain = found.length > 0
      if (!remembered) return { bounds: getDefaultState(firstSize, found, pointer), isMaximized, isCertain }
      const isVisible = !isCertain || found.some((screen) => isWindowWithinBounds(remembered, screen.bounds))
      return { bounds: isVisible ? shrink(remembered) : getDefaultState(firstSize, found, pointer), isMaximized, isCertain }
    },
    trackWindowBounds(window, name, { at, isHeld = () => false }) {
      let place = at
      let lastVisibleBounds = at.bounds
      let hasEnded = false
      let timer: NodeJS.Timeout | undefined

      function save() {
        clearTimeout(timer)
        timer = undefined
        const { bounds, state } = place
        // Setup sizes windows by itself, and a minimised one is nowhere.
        if (hasEnded || isHeld() || state === 'minimized') return
        const screen = bestScreenFor(bounds, known)
        if (state === 'maximized' && place !== at && screen) learnedWorkAreas.set(screen.id, bounds)
        const isVisible = !known.length || known.some((one) => isWindowWithinBounds(bounds, one.bounds))
        if (state === 'normal' && isVisible) lastVisibleBounds = bounds
        store.setWindowState(name, { bounds: shrink(lastVisibleBounds), isMaximized: state === 'maximized' })
      }
      function saveSoon() {
        clearTimeout(timer)
        timer = setTimeout(() => void screens().then(save), SAVE_AFTER_MS).unref()
      }
      window.on('moved', (next) => {
        place = next
        saveSoon()
      })
      window.on('closed', () => {
        save()
        hasEnded = true
      })
      return {
        get lastVisibleBounds() {
          return lastVisibleBounds
        },
        saveNow: save,
        saveSoon,
        async refresh() {
          try {
            const [bounds, state] = await Promise.all([window.bounds(), window.state(), screens()])
            place = { bounds, state }
          } catch {
            // The window has gone; what it last told is kept.
          }
          save()
        },
      }
    },
    async cascadedBounds(front) {
      const bounds = await front?.bounds().catch(() => undefined)
      if (!bounds) return undefined
      const state = await front?.state().catch(() => undefined)
      const found = await screens()
      // Over a window that fills its screen, one of an ordinary size.
      return state === 'normal' ? cascadedFrom(shrink(bounds), found) : undefined
    },
    workAreaAt: async (point) => screenNearest(point, await screens())?.workArea,
    keepBoundsOnScreen: async (bounds) => keepBoundsOnScreen(bounds, await screens()),
  }
}
