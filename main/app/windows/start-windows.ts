import { homedir } from 'node:os'
import { readWindowButtons } from '@tesselwick/desktop/system/window-buttons.ts'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { Launches } from '@tesselwick/desktop/types/launches.ts'
import type { AppWindow, WindowButtons } from '@tesselwick/desktop/types/windows.ts'
import { SCHEMES } from '@tesselwick/shared/app-links.ts'
import type { OpenSession } from '../../../src/shared/bridge.ts'
import { osOf } from '../../../src/shared/os-conventions.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { runProgram } from '../../base/run-program.ts'
import { getDesktop } from '../desktop.ts'
import { keptState, workspaceWindowDir } from '../kept-state/kept-state.ts'
import { IS_DEVELOPMENT } from '../launch/build.ts'
import { createLaunch, handleLaterLaunches, type Launch } from '../launch/gate.ts'
import { asksOfFiles } from '../links/ask-of-file.ts'
import { bindAppWindowChords, createGuestChords } from '../menus/bind-chords.ts'
import { createMenus } from '../menus/menus.ts'
import { recordAction } from '../rpc/recorded-actions.ts'
import { serveWindows } from '../window-bridge/serve-windows.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { createAppWindows, type AppWindows } from './app-windows.ts'
import { setAppWindows } from './current-windows.ts'
import { openExternal } from './page/open-external.ts'
import { systemRegion } from './page/system-region.ts'
import { windowActionOf } from './page/window-action.ts'
import { createPlacement, type RelaunchView } from './placement/placement.ts'
import type { HandOffGuests } from './tab-carry/release.ts'

const capture = captureFor('windows')

type WindowsStart = {
  launches: Pick<Launches, 'on' | 'restart'>
  isLeaving?: () => boolean
  /** Ends the app, after asking whatever a quit has to ask. */
  quit: () => void
  /** Asks the same questions while the last window is still open to show them. */
  mayQuit?: () => Promise<boolean>
  /** Asks before one of several windows closes, if something in it would be lost. */
  mayCloseOne?: (window: AppWindow) => Promise<boolean>
  /** Settles when the workspace has opened. Windows may open earlier. */
  opened?: () => Promise<unknown>
  /** Returns the session of the chat at an address. */
  sessionAt?: (href: string) => OpenSession | undefined
  /** Called if the windows couldn't be restored. */
  onFailure: (error: unknown) => void
  /** Reads a link with the app's own scheme, and passes what it asks for to the windows. */
  openLink?: (url: string, windows: AppWindows, comeForward: () => void) => void
  /** Set if this launch opens no workspace. Shows why. */
  refusal?: { focus: () => void }
  /** How windows should appear after an automatic restart. */
  relaunchView?: RelaunchView
  isSetupUp?: () => boolean
  handOffGuests?: HandOffGuests
}

type StartedWindows = {
  windows: AppWindows
  bridge: WindowBridge
  launch: Launch
  /** Call this for each desktop that starts, before it has a window. */
  attach: (desktop: Desktop) => void
  /** Runs a chord that a guest with the keyboard has reported. */
  guestChord: (name: string, window: AppWindow) => Promise<void>
}

/**
 * Connects the desktop with the app's windows. Call it once, when the process knows its workspace. Then attach a desktop, and call
 * `launch.openWindows` to restore the windows.
 */
export function startWindows(start: WindowsStart): StartedWindows {
  const { launches, quit, openLink = () => {}, refusal, relaunchView, isLeaving = () => false, isSetupUp = () => false } = start
  const logger = appLogger.scope('windows')
  const bridge = serveWindows({ appWindowIdOf: (window) => windows.idOf(window) })
  const region = systemRegion()
  // The desktop answers long before the browser's first window needs to know.
  let windowButtons: WindowButtons | undefined
  void readWindowButtons({ environment: process.env, platform: process.platform, run: runProgram }).then((found) => {
    windowButtons = found
  })
  const windows = createAppWindows({
    desktop: getDesktop,
    bridge,
    keptState,
    placement: createPlacement({
      folder: workspaceWindowDir(),
      system: () => getDesktop().capabilities.system,
      logger,
      relaunchView,
      isDevelopment: IS_DEVELOPMENT,
    }),
    homeDir: homedir(),
    bootValues: (href) => ({
      windowType: 'app',
      homeDir: homedir(),
      platform: process.platform,
      ...(region && { systemRegion: region }),
      // On a Mac, the system draws them.
      ...(process.platform !== 'darwin' && { windowButtons }),
      sessionUp: href && start.sessionAt?.(href),
    }),
    opened: start.opened,
    windowsMayOpen: () => launch.windowsMayOpen(),
    isSetupUp,
    handOffGuests: start.handOffGuests,
    mayCloseLast: start.mayQuit,
    mayCloseOne: start.mayCloseOne,
    onLastClosed: quit,
  })
  setAppWindows(windows)

  const inBackground = (work: Promise<unknown>) => void work.catch(capture)
  const comeForward = () => launch.comeForward()
  const launch: Launch = createLaunch({
    refused: refusal !== undefined,
    focusRefusal: () => refusal?.focus(),
    comeForward: () => inBackground(windows.comeForward()),
    activate: () => inBackground(windows.comeForward()),
    openLink: (url) => openLink(url, windows, comeForward),
    openFiles: (files) => inBackground(asksOfFiles(files).then((asks) => windows.showFromOutside(asks, comeForward))),
    openNewWindow: async () => (await windows.openNewAppWindow()) !== undefined,
    restoreWindows: ({ personAsked }) =>
      void windows.restoreAppWindows().then(() => (personAsked ? windows.comeForward() : undefined), start.onFailure),
    log: (line) => logger.info(line),
  })
  const { run } = createMenus({ windows: () => windows, quit, isSetupUp })
  const { setupChanged } = bindAppWindowChords(bridge, { run, isSetupUp })
  publisher.subscribe('setup.updated', setupChanged)
  const guestChords = createGuestChords(osOf(process.platform), run)
  bridge.hear('record-action', (sent) => {
    const action = windowActionOf(sent)
    if (action) recordAction(action)
  })
  const askedWhileLeaving: string[] = []
  handleLaterLaunches(launches, launch, {
    isLeaving,
    startAgain(given) {
      askedWhileLeaving.push(...given)
      launches.restart(askedWhileLeaving)
    },
  })

  return {
    windows,
    bridge,
    launch,
    attach(desktop) {
      windows.reset()
      bridge.attach(desktop)
      if (desktop.capabilities.guests) guestChords.claimFrom(desktop.capabilities.guests)
      desktop.windows.on('opened', (window) => window.on('reloadRefused', () => void run('reloadPage', window)))
      desktop.windows.on('outside', ({ address }) => {
        if (SCHEMES.has(URL.parse(address)?.protocol ?? '')) openLink(address, windows, comeForward)
        else inBackground(openExternal(address))
      })
    },
    guestChord: (name, window) => guestChords.pressed(name, window),
  }
}
