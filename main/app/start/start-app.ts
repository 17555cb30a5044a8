import { createHash } from 'node:crypto'
import path from 'node:path'
import { startDesktop, type DesktopOptions } from '@tesselwick/desktop/index.ts'
import { isWithoutSandbox } from '@tesselwick/desktop/chromium/launch.ts'
import { diskFull, isFull } from '@tesselwick/desktop/disk-full.ts'
import { claimLaunch } from '@tesselwick/desktop/launches/claim-launch.ts'
import { createSystem } from '@tesselwick/desktop/system/create-system.ts'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { Launches, LaunchOptions } from '@tesselwick/desktop/types/launches.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { aroundPrograms } from '@tesselwick/shared/processes/start-program.ts'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import { keepReserve } from '@tesselwick/workspace/lib/files/reserve.ts'
import { installWorkspaceHost } from '@tesselwick/workspace/lib/host.ts'
import { timeBootStep, timeBootStepSync } from '../../base/boot-steps.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { followPlaces } from '../../base/files/moves.ts'
import { joinNetwork } from '../../base/network/network.ts'
import { publisher } from '../../base/publisher.ts'
import { runProgram } from '../../base/run-program.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { startExceptionCapture } from '../../diagnostics/exceptions/capture.ts'
import { diagnosticsFolder } from '../../diagnostics/exceptions/environment.ts'
import { watchUncaughtErrors } from '../../diagnostics/exceptions/uncaught.ts'
import { openActionLog } from '../../diagnostics/activity/action-log.ts'
import { keepFatalReports } from '../../diagnostics/last-session/crash-dumps.ts'
import { noteEndedBy, reportUncleanExit } from '../../diagnostics/last-session/session-marker.ts'
import { startLogging } from '../../diagnostics/logging/start-logging.ts'
import { systemLanguages } from '../../browser-session/session-policy/user-agent.ts'
import { openPageNames } from '../../browser-session/site-data/page-names.ts'
import { PAGE_HOSTS } from '../../files/scheme/foundation.ts'
import { programsOfApp } from '../../permissions/places/agents-places.ts'
import { installAISDKWarningLogger } from '../../providers/clients/warning-logger.ts'
import { runningBrowser, runningDesktop } from '../desktop.ts'
import { keptState } from '../kept-state/kept-state.ts'
import { APP_FLAVOR, APP_NAME_SLUG, APP_VERSION, IS_DEVELOPMENT } from '../launch/build.ts'
import { waitForPreviousDevInstance } from '../launch/dev-instance.ts'
import { readLaunchOverrides } from '../launch/launch-overrides.ts'
import { builtInterface, holdOwnFiles } from '../launch/own-files.ts'
import { settleTemporaryFolder, whyNotStart } from '../launch/own-folders.ts'
import { setupDBusEnvironment } from '../launch/session-bus.ts'
import { APP_NAME, configureUserDataDirectory, getUserDataDir, userDataFolder } from '../launch/user-data-folder.ts'
import { followMovedWorkspace } from '../workspaces/finding/follow-moved.ts'
import { hearWorkspaces } from '../workspaces/hear-workspaces.ts'
import { isMoveAsked, isUnmovedDue } from '../workspaces/opening/move.ts'
import { getLaunchRefusal, openWorkspace } from '../workspaces/opening/open-workspace.ts'
import { settingsUpgrades } from '../workspaces/opening/settings-upgrades.ts'
import type { WorkspaceUpgrades } from '../workspaces/opening/upgrades.ts'
import { getNetworkStatus } from './network-status.ts'

/** Writes to the terminal, whatever the log prints there. */
const say = (words: string) => void process.stderr.write(`${words}\n`)

/** Opens the app's windows and runs until the last one is closed. A second start passes its arguments to the first and ends. */
export async function startApp(given: string[]): Promise<void> {
  aroundPrograms.from(programsOfApp).give()
  const refused = whyNotStart()
  if (refused) await leaveBecause(refused)
  const otherTemporary = settleTemporaryFolder()
  const launches = await claimOrLeave(given)
  holdOwnFiles()
  // The first to write would say it in words of the system's.
  if (isFull(userDataFolder())) await leaveBecause(diskFull().message)
  configureUserDataDirectory()
  keepReserve([getUserDataDir()])
  startDiagnostics()
  // Must come before anything that uses the keyring or opens an address.
  timeBootStepSync('setupDBusEnvironment', () => setupDBusEnvironment())
  // A dozen rooms add a listener to clean up when the process exits.
  process.setMaxListeners(30)
  await timeBootStep('hearWorkspaces', () => hearWorkspaces(getUserDataDir()))
  if (!process.env.TESSELWICK_WORKSPACE) await followMovedWorkspace(getUserDataDir())
  const { hideSign, upgrades } = await beforeMove()
  timeBootStepSync('openWorkspace', () => openWorkspace({ upgrades }))
  hideSign?.()
  const refusal = getLaunchRefusal()
  if (refusal) say(`Tesselwick can't open ${refusal.path}: ${refusal.message}`)
  if (otherTemporary) say(otherTemporary)
  process.once('exit', keptState.flushKeptState)

  const headless = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  if (headless)
    say('There is no display, so Tesselwick runs with hidden windows; to see them, start it in a desktop session or set DISPLAY.')
  if (isWithoutSandbox())
    say('You are root, so web pages run without the browser’s sandbox. Use your own account to be safe from hostile ones.')
  const { overrides, problems } = readLaunchOverrides(getUserDataDir())
  for (const problem of problems) logger.warn(problem)
  const browserStarted = Promise.withResolvers<void>()
  const profileFolder = path.join(userDataFolder(), 'browser', runName())
  const pageNames = openPageNames(path.join(profileFolder, 'local-pages.json'))
  followPlaces(pageNames.follow)
  const options: DesktopOptions = {
    appName: APP_NAME,
    profileFolder,
    keptPageName: pageNames.nameOf,
    ...builtInterface(),
    logger: logger.scope('desktop'),
    run: runProgram,
    headless,
    languages: systemLanguages(),
    withoutGraphicsCard: overrides.disableHardwareAcceleration,
    drawingHosts: PAGE_HOSTS,
    onBrowserStarted: browserStarted.resolve,
    placeForOwnDownload: async (name) => (await import('../../browser-session/downloads/download-place.ts')).placeForPerson(name),
    modules: { system: createSystem, launches },
  }
  // At the end of a login session, nobody can be asked and the system waits only briefly. Whatever has started ends with the process.
  let leave: () => void = () => process.exit(0)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    process.on(signal, () => {
      if (signal !== 'SIGINT') noteEndedBy(signal)
      leave()
    })
  await waitForPreviousDevInstance({ sessionDir: options.profileFolder })
  // Start the browser first, because loading the rest of the app blocks this process.
  let first: Promise<Desktop> | undefined = startDesktop(options)
  first.catch(browserStarted.resolve) // Whoever uses the promise handles the error.
  const { preload } = runtimeLayout(path.join(getUserDataDir(), 'runtime'))
  await browserStarted.promise
  // The system's answer comes while the rest of the app is loaded. Nothing is requested before.
  const joined = joinNetwork({ certificatesFile: path.join(preload, 'certificates.pem') })
  const { openApp } = await timeBootStep('load', () => import('./app.ts'))
  await joined
  const { firstWindow, opened, quitting } = openApp({
    launches,
    startDesktop() {
      const started = first ?? startDesktop(options)
      first = undefined
      return started
    },
    exit: (code) => void endProcess(code),
    isHidden: headless,
    say,
    sayLastWords: async (words) => (await import('../launch/last-words.ts')).sayLastWords(words),
  })
  leave = () => void quitting.leave(0)
  await opened
  watchOnce(firstWindow).catch(captureFor('diagnostics'))
  // A run beside the person's own app, for example by an agent, must not take over its links.
  if (!process.env.USER_DATA_DIR && !process.env.TESSELWICK_WORKSPACE) launches.registerLinkScheme().catch(captureFor('links'))
}

/** How long a disk may take to answer when everything else has ended. */
const LAST_ANSWER_MS = 1000

/**
 * Node.js ends only with all of its threads, and nothing can end one that waits for a dead disk. Then the process is killed once everything
 * that listens for its end has run.
 */
async function endProcess(code: number) {
  const answer = hasWorkspaceConfig() ? untilDiskAnswers(getWorkspaceConfig().rootDir) : Promise.resolve()
  const kill = () => void process.once('exit', () => process.kill(process.pid, 'SIGKILL'))
  await withinTimeout(answer, LAST_ANSWER_MS, kill, { ref: true })
  process.exit(code)
}

/** Starts monitoring this run after the first window has appeared. */
async function watchOnce(firstWindow: Promise<void>) {
  await firstWindow
  const [{ watchRun }, { runningProcedures: procedures }] = await Promise.all([
    import('../../diagnostics/watch-run.ts'),
    import('../rpc/running-procedures.ts'),
  ])
  await watchRun({ browserDir: path.join(userDataFolder(), 'browser'), desktop: runningDesktop, procedures })
}

/** Prepares a requested move of the workspace. This needs code that no other launch has to load before its browser starts. */
async function beforeMove(): Promise<{ upgrades: Partial<WorkspaceUpgrades>; hideSign?: () => void }> {
  const isMove = isMoveAsked(getUserDataDir())
  if (process.env.TESSELWICK_WORKSPACE || !(isMove || isUnmovedDue(getUserDataDir()))) return { upgrades: settingsUpgrades }
  if (isMove) say('Tesselwick is moving to its new folder first. If that’s on another disk, this can take a while.')
  const [{ showCopying }, { workspaceUpgrades: upgrades }] = await Promise.all([
    import('../workspaces/opening/copying-sign.ts'),
    import('../workspaces/opening/workspace-upgrades.ts'),
  ])
  return { upgrades, hideSign: await showCopying(getUserDataDir()) }
}

/** Returns the name under which only one app can run: one for the person's app, and one for each workspace to which a run is pinned. */
function runName(): string {
  const pin = process.env.TESSELWICK_WORKSPACE
  return pin ? `pinned-${createHash('sha256').update(pin).digest('hex').slice(0, 16)}` : 'first'
}

/** Comes first, so that any later problem is recorded. */
function startDiagnostics() {
  const userDataDir = getUserDataDir()
  startLogging({ folder: path.join(userDataDir, 'logs'), isDevelopment: IS_DEVELOPMENT })
  startExceptionCapture({
    userDataDir,
    app: { channel: 'stable', flavor: APP_FLAVOR.kind, packaged: !IS_DEVELOPMENT, version: APP_VERSION },
    ...(APP_FLAVOR.kind === 'preview' && { previewName: APP_FLAVOR.name }),
    appRoot: path.resolve(import.meta.dirname),
    urlRoots: () => [runningBrowser()?.pageOrigin].flatMap((origin) => (origin ? [`${origin}/`] : [])),
    runtime: () => ({ chrome: runningBrowser()?.version ?? 'none' }),
    platformApiAnswers: () => getNetworkStatus() === 'online',
  })
  watchUncaughtErrors()
  reportUncleanExit()
  keepFatalReports(diagnosticsFolder())
  openActionLog(userDataDir)
  installWorkspaceHost({ logger: logger.scope('workspace'), captureException: captureFor('workspace'), publisher })
  installAISDKWarningLogger()
}

/** Returns only in the first process. Any other passes on its arguments and ends. */
async function claimOrLeave(given: string[]): Promise<Launches> {
  const options: LaunchOptions = {
    folder: path.join(userDataFolder(), 'launches'),
    name: runName(),
    linkScheme: APP_NAME_SLUG,
    arguments: given,
    workingFolder: process.cwd(),
  }
  try {
    const claimed = await claimLaunch(options, { run: runProgram, logger: logger.scope('launches'), appName: APP_NAME })
    if (claimed.first) return claimed.launches
    say('Tesselwick is already running. Its window is now in front.')
    process.exit(0)
  } catch (error) {
    const why = messageOf(error)
    // An error with a code comes from the system, so the folder is read-only or isn't a folder. Other errors have a message for the person.
    const isFolderAtFault = (error as NodeJS.ErrnoException | null)?.code !== undefined
    return leaveBecause(isFolderAtFault ? `${APP_NAME} can't start: it can't write to its folder ${userDataFolder()} (${why}).` : why)
  }
}

async function leaveBecause(why: string): Promise<never> {
  const { sayLastWords } = await import('../launch/last-words.ts')
  await sayLastWords(why)
  process.exit(1)
}
