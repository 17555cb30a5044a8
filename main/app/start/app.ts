import { setTimeout as wait } from 'node:timers/promises'
import { DesktopError } from '@tesselwick/desktop/desktop-error.ts'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { Launches } from '@tesselwick/desktop/types/launches.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type { ShownAlert } from '../../../src/shared/window-commands.ts'
import { askWakes } from '../../agent/wakes/start-wakes.ts'
import { startAskDriver, type AskDriver } from '../../agent-tools/asks/ask-driver.ts'
import type { Holds } from '../../base/at-stake.ts'
import { timeBootStep } from '../../base/boot-steps.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { runProgram } from '../../base/run-program.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { startUpdates } from '../../desktop-services/updates/start-updates.ts'
import { faultGate } from '../../diagnostics/faults/fault-gate.ts'
import { logProcessGone } from '../../diagnostics/faults/process-gone.ts'
import { isPlatformApiUnreachable, startPlatformApiReachability } from '../../platform/reachability.ts'
import type { LeavingStep, Room } from '../../room.ts'
import { reportsChanges } from '../../shell/changes/reports.ts'
import { checkBubblewrapAhead } from '../../shell/sandbox/bubblewrap/state.ts'
import { getDesktop, setDesktop } from '../desktop.ts'
import { finishDrafts } from '../drafts/drafts.ts'
import { keptState } from '../kept-state/kept-state.ts'
import { APP_NAME } from '../launch/build.ts'
import { warnIfRunningX64BuildUnderARM64Translation } from '../launch/translation-warning.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { openOutsideLink } from '../links/open-outside-link.ts'
import { followChats } from '../notifications/follow-chats.ts'
import { askBeforeEnding, type EndingQuestion } from '../quit/ask-before-ending.ts'
import { finishBeforeLeaving, FINISH_BEFORE_LEAVING_MS, FINISH_LATE_MS } from '../quit/finish-before-leaving.ts'
import { createQuitting, type Quitting } from '../quit/quitting.ts'
import { createRelaunch, setRelaunch } from '../quit/relaunch.ts'
import { joinRooms, ROOMS } from '../rooms.ts'
import { openSystemKeys } from '../system-keys.ts'
import { connect, firstAnswer } from '../rpc/connect.ts'
import { greetTesters, isSetupUp } from '../setup/setup.ts'
import type { AppWindows } from '../windows/app-windows.ts'
import { startWindows } from '../windows/start-windows.ts'
import { clearOldPlace } from '../workspaces/opening/old-place.ts'
import { getLaunchRefusal } from '../workspaces/opening/open-workspace.ts'
import { startPlacedWorkspacesWith } from '../workspaces/placing/place.ts'
import { getResolvedWorkspace, getWorkspaceRun, hasWorkspaceRun, type StartedRun } from '../workspaces/run.ts'
import { takeRelaunchMarker } from './automatic-restart.ts'
import { getMachineState } from './machine-state.ts'
import { startNetworkStatus } from './network-status.ts'
import { preloadChat, openSessionAt } from './read-ahead.ts'
import { checkRecentVersionBump } from './version-change.ts'
import { upgradeProgress, upgradeTakesLong } from './upgrade-progress.ts'
import { servicesForUpdates } from '../services/updates.ts'
import { createWorkspaceStart, type StartServices } from './start-workspace.ts'

/** If the browser crashes again within this time, it isn't restarted, because that could go on forever. */
const RESTART_SPACING_MS = 60_000
/** The delay before a failed start is tried again. It doubles each time. */
const TRY_AGAIN_MS = 1000
const TRY_AGAIN_AT_MOST_MS = 60_000
const FIRST_WINDOW_MS = 10_000
/** Between parts of the app that are loaded while nobody waits for them. */
const BETWEEN_PARTS_MS = 500
/** The longest that pages wait for the workspace. On a slow network folder, they appear without it. */
const OPEN_WITHIN_MS = 15_000

const rooms: readonly Room[] = ROOMS

export type AppServices = {
  launches: Launches
  startDesktop: () => Promise<Desktop>
  /** Ends the process. */
  exit: (code: number) => void
  /** Writes to the terminal, for a person who started the app there. */
  say: (words: string) => void
  /** Tells the person why the app ends when no window can. */
  sayLastWords: (words: string) => Promise<void>
  /** What other rooms add to the start of the workspace. */
  startServices?: Partial<StartServices>
  /** Whether the app's windows are invisible. System notifications are then skipped too. */
  isHidden?: boolean
  /** What else would be lost if something ended. */
  holds?: Holds
}

type App = {
  windows: AppWindows
  quitting: Quitting
  startWorkspace: () => Promise<void>
  /** Settles when the windows are about to open. */
  opened: Promise<void>
  /** Settles when the first window has what it needs or takes too long. */
  firstWindow: Promise<void>
}

/** Opens the app on a desktop. The process must know its workspace by then. */
export function openApp(services: AppServices): App {
  joinRooms({
    eachPage: [({ guest }) => void guest.on('chord', ({ chord, hold }) => hold(guestChord(chord, guest.window)))],
    ...(services.holds && { holds: services.holds }),
  })
  const { launches, startDesktop, exit, say, sayLastWords } = services
  /** Settles once the first window has what it needs or takes too long. */
  const firstWindow = Promise.withResolvers<void>()
  const { close, sayClosed, startWorkspace } = createWorkspaceStart({
    firstWindow: firstWindow.promise,
    ...(!services.isHidden && { startAgentCompletionNotifications: followChats }),
    ...services.startServices,
  })
  let desktop: Desktop | undefined
  let askDriver: AskDriver | undefined

  let lateWindows: Promise<unknown> | undefined
  const finishWindows = async () => {
    lateWindows = (await finishBeforeLeaving(windows.list(), { bridge })).rest
  }
  const steps = (): LeavingStep[] => [
    {
      name: 'windows',
      withinMs: FINISH_BEFORE_LEAVING_MS + 1000,
      // At the end of a login session, the system closes the browser's windows at the same moment. The person didn't close them, so they
      // must come back.
      run: () => Promise.all([windows.leave(), finishWindows()]),
    },
    { name: 'kept state', withinMs: 1000, run: keptState.flushKeptState },
    { name: 'drafts', withinMs: 1000, run: finishDrafts },
    { name: 'answers', withinMs: 500, run: () => askDriver?.stop() },
    { name: 'agents and chats', withinMs: 5000, run: close },
    ...rooms.flatMap(({ leaving }) => leaving?.({ userDataDir: getUserDataDir() }) ?? []),
    // On a busy computer, a window may only now get to save the person's last words. If the system ends the app meanwhile, the rest is safe.
    { name: 'late windows', withinMs: FINISH_LATE_MS, run: () => lateWindows },
    // After this, a new start is a first one again instead of passing its arguments to this process.
    { name: 'launches', withinMs: 500, run: () => launches.release() },
    { name: 'browser', withinMs: 5000, run: () => desktop?.stop() },
    { name: 'device status', withinMs: 500, run: sayClosed },
  ]
  const quitting = createQuitting({
    confirm({ restarts }) {
      const [doing, action] = restarts ? ['Restarting', 'Restart'] : ['Quitting', 'Quit']
      return askBeforeEnding({ scope: { kind: 'app' }, message: `${action} ${APP_NAME}?`, doing, action }, (question) =>
        askIn(windows, question),
      )
    },
    steps,
    exit,
  })
  setRelaunch(createRelaunch({ launches, quitting }))

  const fail = async (error: unknown) => {
    // A missing or ended browser is not a bug to report, and its message is meant for the person.
    const isExpected = error instanceof DesktopError
    if (!isExpected) captureFor('start')(error)
    await sayLastWords(isExpected ? error.message : String(error))
    return quitting.leave(1)
  }
  const relaunch = takeRelaunchMarker()
  const { attach, bridge, guestChord, launch, windows } = startWindows({
    launches,
    relaunchView: relaunch?.view,
    handOffGuests: (from, to, isMeant) =>
      hasWorkspaceConfig() ? getWorkspaceConfig().browser?.handOffGuestsOf(from.id, to.id, isMeant) : undefined,
    refusal: getLaunchRefusal() && { focus: () => void windows.comeForward().catch(captureFor('windows')) },
    isSetupUp: () => upgradeProgress() !== undefined || (hasWorkspaceRun() && isSetupUp()),
    isLeaving: () => quitting.isLeaving(),
    quit: () => void quitting.quit(),
    mayQuit: async () => quitting.isLeaving() || quitting.mayQuit(),
    mayCloseOne: async (window) =>
      quitting.isLeaving() ||
      askBeforeEnding(
        { scope: { kind: 'window', id: window.id }, message: 'Close this window?', doing: 'Closing it', action: 'Close' },
        (question) => askIn(windows, question, window),
      ),
    opened: () => workspaceOpened,
    sessionAt: openSessionAt,
    onFailure: (error) => void fail(error),
    openLink: (url, appWindows, comeForward) => {
      const ask = (asks: Parameters<AppWindows['showFromOutside']>[0]) => appWindows.showFromOutside(asks, comeForward)
      openOutsideLink(url, { ask, waiting: appWindows.waitingAsks.length }).catch(captureFor('links'))
    },
  })

  /** Does what has to wait for the first window, if a workspace is open by then. Otherwise whoever opens one calls this again. */
  async function followOpening() {
    await firstWindow.promise
    const run = hasWorkspaceRun() ? getWorkspaceRun() : undefined
    if (run?.kind !== 'started' || quitting.isLeaving()) return
    prepareForMessages().catch(captureFor('start'))
    await driveAsks(run)
  }
  /** Carries out answers that were given while the app wasn't running. This reads all chats. */
  async function driveAsks(run: StartedRun) {
    // A second process gets a device id for this launch only.
    const isOnlyProcess = getMachineState().all().deviceId === getWorkspaceConfig().deviceId
    askDriver ??= startAskDriver(run.workspaceRef, { isOnlyProcess, wakes: askWakes })
    await leaveOldPlace()
  }
  /** Cleans up what a move to another disk left behind, now that the workspace has opened in its new place. */
  async function leaveOldPlace() {
    const { system } = getDesktop().capabilities
    if (system)
      await clearOldPlace({
        id: getResolvedWorkspace().id,
        run: runProgram,
        trash: (paths) => system.trash(paths),
        userDataDir: getUserDataDir(),
      })
  }
  /** Loads what the first message needs, a part at a time, so that nothing else waits for it. */
  async function prepareForMessages() {
    for (const prepare of [
      () => checkBubblewrapAhead(),
      () => reportsChanges(),
      () => import('undici'),
      () => import('ai'),
      () => import('../../agent/step/run-step.ts'),
      () => import('../../providers/clients/client-maker.ts'),
    ]) {
      await wait(BETWEEN_PARTS_MS, undefined, { ref: false })
      await prepare()
    }
  }
  /** Warns if this build is for another processor and therefore slow. The person may prefer to quit and install the right one. */
  async function warnOfTranslation() {
    const show = async (alert: ShownAlert) => {
      await firstWindow.promise
      // The page starts to listen a moment after it is drawn.
      for (let looks = 0; looks < 50 && !windows.list().some(windows.pages.isListening); looks++) await wait(100)
      return alertIn(windows, alert)
    }
    if (!(await warnIfRunningX64BuildUnderARM64Translation({ show }))) await quitting.leave(0)
  }
  async function tryAgain(pause: number) {
    await new Promise((resolve) => setTimeout(resolve, pause).unref())
    if (quitting.isLeaving()) return
    try {
      await openNow()
      await followOpening()
    } catch (error) {
      captureFor('start')(error)
      void tryAgain(Math.min(pause * 2, TRY_AGAIN_AT_MOST_MS))
    }
  }
  /** Opens the workspace. Windows that loaded earlier then ask again for everything that they were refused. */
  async function openNow() {
    await startWorkspace()
    bridge.tell('workspace-opened', null)
  }
  async function readChatsAhead() {
    for (const href of windows.hrefsToComeBack()) await preloadChat(href)
  }
  async function startPlaced() {
    if (!hasWorkspaceRun() || getWorkspaceRun().kind !== 'placed') return
    let isLate = false
    const started = openNow().then(
      () => (isLate ? followOpening() : void readChatsAhead().catch(captureFor('start'))),
      (error: unknown) => {
        logger.error('The workspace did not start; it is tried again', error)
        captureFor('start')(error)
        void tryAgain(TRY_AGAIN_MS)
      },
    )
    started.catch(captureFor('start'))
    await settledWithin(Promise.race([started, upgradeTakesLong]), OPEN_WITHIN_MS)
    isLate = true
  }

  let restartedAt = -Infinity
  async function openDesktop() {
    const started = await timeBootStep('startDesktop', startDesktop)
    desktop = started
    setDesktop(started)
    started.bridge.onPort(connect)
    for (const { hosts = {}, openHosts = {} } of rooms) {
      for (const [host, answer] of Object.entries(hosts)) started.origin.handle(host, answer)
      for (const [host, answer] of Object.entries(openHosts)) started.origin.handleOpen(host, answer)
    }
    attach(started)
    started.on('gone', ({ reason }) => {
      if (quitting.isLeaving()) return
      logProcessGone(
        faultGate,
        { reason: 'gone', exitCode: 0 },
        { line: reason, type: 'BrowserGone', value: 'The browser ended by itself' },
      )
      void started.stop()
      if (performance.now() - restartedAt > RESTART_SPACING_MS) {
        restartedAt = performance.now()
        openDesktop()
          .then(() => windows.restoreAppWindows())
          .catch(fail)
        return
      }
      void sayLastWords(`${reason} It had only just been started again, so Tesselwick ends too.`).then(() => quitting.leave(1))
    })
  }

  startPlacedWorkspacesWith(async () => {
    await openNow()
    followOpening().catch(captureFor('asks'))
  })
  // Opens the workspace while the browser starts and its windows load. Their pages run once it has opened.
  const workspaceOpened = startPlaced()
  for (const { starts } of rooms) void (async () => starts?.({ userDataDir: getUserDataDir() }))().catch(captureFor('start'))
  async function open() {
    await openDesktop()
    const { withoutGuests } = getDesktop().capabilities
    if (withoutGuests) say(withoutGuests)
    if (quitting.isLeaving()) return
    // A single window explains why there is no workspace, and no other may open.
    if (launch.stage === 'refused') await windows.restoreAppWindows()
    else launch.openWindows()
    startUpdates(servicesForUpdates({ quitting, restartAfterwards: () => launches.restart(), windows }))
    // Loading the keyring code takes a moment, so ask the browser for the windows first.
    setImmediate(openSystemKeys)
    startNetworkStatus({
      onBackOnline() {},
      followPlatform(onChange) {
        startPlatformApiReachability({ onChange })
        return () => !isPlatformApiUnreachable()
      },
    })
    checkRecentVersionBump({ restartedInView: relaunch?.inView, greetTesters })
    await workspaceOpened
    void settledWithin(firstAnswer, windows.list().length ? FIRST_WINDOW_MS : 0).then(firstWindow.resolve)
    followOpening().catch(captureFor('asks'))
    warnOfTranslation().catch(captureFor('start'))
  }
  return { windows, quitting, startWorkspace, opened: open().catch(fail), firstWindow: firstWindow.promise }
}

/** Asks the person in a window, by default the front one. If no page can show the question, the answer counts as yes. */
async function askIn(windows: AppWindows, { action, ...question }: EndingQuestion, window?: AppWindow): Promise<boolean> {
  try {
    const alert = { ...question, buttons: ['Cancel', action], defaultButton: 'Cancel', dismissedAs: 'Cancel' }
    return (await alertIn(windows, alert, window)) === action
  } catch (error) {
    logger.warn(`Nobody was asked about what is lost (${action})`, error)
    return true
  }
}

/** Returns the button that was chosen. Throws if no page can show the question. */
async function alertIn(windows: AppWindows, alert: ShownAlert, asked?: AppWindow): Promise<unknown> {
  const window = (asked ? [asked] : windows.list()).find((each) => windows.pages.isListening(each))
  if (!window) throw new Error('No window can ask')
  void window.focus()
  return windows.pages.ask(window, { type: 'showAlert', ...alert })
}
