import { homedir } from 'node:os'
import path from 'node:path'
import { stat } from 'node:fs/promises'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { Launches } from '@tesselwick/desktop/types/launches.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { SCHEMES } from '@tesselwick/shared/app-links.ts'
import type { OpenSession } from '../../../src/shared/bridge.ts'
import { osOf } from '../../../src/shared/os-conventions.ts'
import type { WindowAsk } from '../../../src/shared/window-asks.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { getDesktop } from '../desktop.ts'
import { keptState, workspaceWindowDir } from '../kept-state/kept-state.ts'
import { IS_DEVELOPMENT } from '../launch/build.ts'
import { createLaunch, hearLaunches, type Launch } from '../launch/gate.ts'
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

const capture = captureFor('windows')

type WindowsStart = {
  launches: Pick<Launches, 'on' | 'restart'>
  isLeaving?: () => boolean
  /** Ends the app, after asking what a quit asks. */
  quit: () => void
  /** Asks the same while the last window still stands, which draws the question. */
  mayQuit?: () => Promise<boolean>
  /** Asks before one of several windows closes, where something would be lost with it. */
  mayCloseOne?: (window: AppWindow) => Promise<boolean>
  /** Settles when the workspace has opened; windows may open before. */
  opened?: () => Promise<unknown>
  /** The session of the chat at an address. */
  sessionAt?: (href: string) => OpenSession | undefined
  /** The windows could not come back. */
  onFailure: (error: unknown) => void
  /** Reads a link of the app's own scheme, and hands what it asks to `showFromOutside` of the windows. */
  openLink?: (url: string, windows: AppWindows, comeForward: () => void) => void
  /** This launch opens no workspace; shows why. */
  refusal?: { focus: () => void }
  /** What a restart that the app made by itself left for this launch. */
  relaunchView?: RelaunchView
  isSetupUp?: () => boolean
  handOffGuests?: (from: AppWindow, to: AppWindow) => Promise<void> | void
}

type StartedWindows = {
  windows: AppWindows
  bridge: WindowBridge
  launch: Launch
  /** For each desktop that starts, before it has a window. */
  attach: (desktop: Desktop) => void
  /** A page of the web with the keyboard reported a chord of the app's. */
  guestChord: (name: string, window: AppWindow) => Promise<void>
}

/**
 * Everything between the desktop and the app's windows. Called once, when the process knows its workspace; after that a desktop is
 * attached, and `launch.openWindows` brings the windows back.
 */
export function startWindows(start: WindowsStart): StartedWindows {
  const { launches, quit, openLink = () => {}, refusal, relaunchView, isLeaving = () => false, isSetupUp = () => false } = start
  const logger = appLogger.scope('windows')
  const bridge = serveWindows({ appWindowIdOf: (window) => windows.idOf(window) })
  const region = systemRegion()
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
    openFiles: (paths) => inBackground(Promise.all(paths.map(askOfFile)).then((asks) => windows.showFromOutside(asks, comeForward))),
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
  hearLaunches(launches, launch, {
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
      desktop.windows.on('outside', ({ address }) => {
        if (SCHEMES.has(URL.parse(address)?.protocol ?? '')) openLink(address, windows, comeForward)
        else inBackground(openExternal(address))
      })
    },
    guestChord: (name, window) => guestChords.pressed(name, window),
  }
}

/** A file that went since it was picked is named, with the folder it was in. */
async function askOfFile(hostPath: string): Promise<WindowAsk> {
  const isThere = (file: string) => stat(file).then(Boolean, () => false)
  if (await isThere(hostPath)) return { type: 'openFile', hostPath }
  const folder = path.dirname(hostPath)
  return { type: 'missingFile', name: path.basename(hostPath), ...((await isThere(folder)) && { folder }) }
}
