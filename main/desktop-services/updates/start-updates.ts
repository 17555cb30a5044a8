import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startCommand } from '@tesselwick/desktop/launches/claim-launch.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { runProgram } from '../../base/run-program.ts'
import { fadeOutBeforeInstall } from './farewell.ts'
import { createFeedPort } from './feed-port.ts'
import { readFeedSettings, trustedAddress, updaterCacheRoot, type FeedSettings } from './feed/feed-settings.ts'
import type { UpdatesServices } from './services.ts'
import { isScreenLockedOn, startIdleRestart } from './idle-driver.ts'
import { idleRestartTimings } from './idle-restart.ts'
import { linuxInstaller } from './linux/linux-installer.ts'
import { reportPreviousInstall } from './linux/install-script.ts'
import { watchSystemInstalls, withSystemInstalls } from './linux/system-installs.ts'
import { macInstaller } from './mac/mac-installer.ts'
import { removeInstalledDownloads } from './old-downloads.ts'
import type { UpdaterPort } from './port.ts'
import { createWindowsPort } from './windows/windows-port.ts'
import { createAppUpdater, type AppUpdater } from './updater.ts'

const BEGIN_AFTER_MS = 30_000
const CHECK_EVERY_MS = 4 * 3600_000
const TRY_AGAIN_AFTER_MS = 15 * 60_000

/** Used until the app has started, and in runs without updates. */
const NO_PORT: UpdaterPort = {
  configureFeed() {},
  isActive: () => false,
  checkForUpdates: async () => undefined,
  downloadUpdate: () => Promise.reject(new Error('Nothing updates here')),
  install() {},
  listen() {},
}
let current: AppUpdater | undefined
/** The updater of this process. */
export const appUpdater = (): AppUpdater => (current ??= createAppUpdater(NO_PORT, { runningVersion: '0.0.0' }))

/** Call once, when the first windows open. */
export function startUpdates(services: UpdatesServices): void {
  const { flavor, runningVersion, resourcesDir, userDataDir, noteChecked } = services
  const logger = appLogger.scope('appUpdater')
  const cacheRoot = updaterCacheRoot()
  // The main file is `dist/main/main.js`.
  const startFolder = path.resolve(services.ownFile, '../../..')
  /**
   * To try updates, start an installed copy with `TEST_UPDATE_FEED=http://localhost:8000/releases`. There, `latest-linux.yml` names the
   * `version` and its `files`, each with `url`, `size` and `sha512` (in base64). With `IDLE_RESTART_FAST=1` an AppImage restarts after
   * seconds without use, not minutes. Release builds ignore both.
   */
  const trialFeed = flavor === 'release' ? undefined : process.env.TEST_UPDATE_FEED || undefined
  const isTrial = flavor !== 'release' && process.env.IDLE_RESTART_FAST === '1'

  function feed(): FeedSettings | undefined {
    if (trialFeed !== undefined) return { url: trustedAddress(trialFeed).href, channel: 'latest', cacheDirName: 'tesselwick-updater-trial' }
    return flavor === 'preview' ? undefined : readFeedSettings(resourcesDir)
  }
  async function installer() {
    if (process.platform === 'darwin') return macInstaller({ ...services, run: runProgram })
    if (process.platform !== 'linux') return undefined
    const [command, args] = [startCommand({}), process.argv.slice(2)]
    return linuxInstaller({ ...services, startFolder, command, args, environment: process.env, logger, run: runProgram })
  }

  const windows = process.platform === 'win32' ? createWindowsPort({ ...services, logger, run: runProgram }) : undefined
  const feedPort = windows?.port ?? createFeedPort({ ...services, feed, installer, cacheRoot })
  const restart = () => services.leave({ restart: true })
  const port = process.platform === 'linux' ? withSystemInstalls(feedPort, { ...services, startFolder, restart }) : feedPort
  const updater = createAppUpdater(port, {
    // An older kind of installation switches to the new kind even if the version is the same.
    runningVersion: windows?.kind === 'bridge' ? '0.0.0-0' : runningVersion,
    confirmQuit: services.mayQuit,
    withdrawQuit: services.withdrawQuit,
    farewell: () => fadeOutBeforeInstall(services.windows()),
    noteChecked,
  })
  current = updater
  publisher.subscribe('updates.trigger-check', () => void updater.checkForUpdates({ notify: true }))
  publisher.subscribe('updates.trigger-install', () => void updater.quitAndInstall().catch(captureFor('updates')))

  if (process.platform === 'linux') {
    reportPreviousInstall({ userDataDir, logger })
    watchSystemInstalls(startFolder, () => void updater.checkForUpdates())
  }
  async function begin() {
    const settings = feed()
    // Leaves the computer free for the first windows. Without a feed there is nothing to look up.
    if (settings || windows) await wait(BEGIN_AFTER_MS, undefined, { ref: false })
    if (settings) await removeInstalledDownloads({ cacheRoot, cacheDirNames: [settings.cacheDirName], runningVersion, logger })
    await check()
    if (!(await port.isActive())) return
    startIdleRestart({
      updater,
      services,
      isScreenLocked: () => isScreenLockedOn(process.platform, runProgram),
      timings: idleRestartTimings({ fast: isTrial }),
    })
  }
  async function check() {
    const went = await updater.checkForUpdates()
    if (await port.isActive()) setTimeout(() => void check(), went ? CHECK_EVERY_MS : TRY_AGAIN_AFTER_MS).unref()
  }
  begin().catch((error: unknown) => logger.error('Updates could not begin', error))
}
