import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { InstallOutcome, UpdateStatus } from '../../../src/shared/updates.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { isNewerThanStaged, resolveInstallDecision, type InstallDecision } from './install-decision.ts'
import { StagedUpdateRejectedError, type ReleaseInfo, type UpdaterPort } from './port.ts'

/** The longest that the check before an install may take. After that, the downloaded build is installed anyway. */
const VERIFY_TIMEOUT_MS = 15_000
/** How long an install waits in total for a newer release that is still being downloaded. */
const SUPERSEDING_DOWNLOAD_WAIT_MS = 60_000
/** How long a failure is shown if a build is ready nevertheless. */
const FAILURE_STANDS_MS = 10_000

/** An install that nobody asked for. `confirm` is called last and can still stop it. */
export type InstallMode = { type: 'automatic'; confirm: (version: string) => boolean | Promise<boolean> }

/** What the updater is doing, for code that picks the moment for a restart. */
type UpdateFacts = { type: 'none' } | { type: 'busy' } | { type: 'ready'; stagedSince: number; version: string }

export type AppUpdater = {
  /** The last published status. Undefined until the first check. */
  status(): UpdateStatus | undefined
  /** Never throws; the status reports the result. Returns whether the feed could be reached. */
  checkForUpdates(options?: { notify?: boolean }): Promise<boolean>
  /** Calls during an install get the outcome of that install. */
  quitAndInstall(mode?: InstallMode): Promise<InstallOutcome>
  /** Whether the system will ask for the person's password before it installs. */
  installAsksForPassword(): Promise<boolean>
  facts(): UpdateFacts
}

export type UpdaterHooks = {
  runningVersion: string
  /** Whether the app may quit now. Asks the person if work is running. */
  confirmQuit?: () => Promise<boolean>
  /** Called if the install doesn't go ahead, so that the next quit asks again. */
  withdrawQuit?: () => void
  /** Awaited before an install. Returns a function that brings the windows back in case the app stays. */
  farewell?: () => Promise<() => void>
  /** Called when the feed has answered. */
  noteChecked?: () => void
  installNotice?: string
  verifyTimeoutMs?: number
  downloadWaitMs?: number
  now?: () => number
}

type DownloadSettled = { type: 'timeout' } | { type: 'downloaded' } | { type: 'failed'; message: string }

/** Keeps the app on the newest release of its channel. There is one per process. */
export function createAppUpdater(port: UpdaterPort, hooks: UpdaterHooks): AppUpdater {
  const { runningVersion, confirmQuit = async () => true, withdrawQuit = () => {}, farewell = async () => () => {}, now = Date.now } = hooks
  const { verifyTimeoutMs = VERIFY_TIMEOUT_MS, downloadWaitMs = SUPERSEDING_DOWNLOAD_WAIT_MS } = hooks
  const logger = appLogger.scope('appUpdater')
  const phase: { staged?: ReleaseInfo; pendingNewer?: ReleaseInfo; installing: boolean; verifying: boolean } = {
    installing: false,
    verifying: false,
  }
  const waiters = new Set<(settled: DownloadSettled) => void>()
  let status: UpdateStatus | undefined
  let stagedSince = 0
  let notify = false
  let checking = 0
  let installRequest: Promise<InstallOutcome> | undefined
  let isAutomatic = false
  let installFailure: string | undefined
  /** Why the last download failed. Cleared when another release is announced. */
  let downloadFailure: string | undefined
  let restoreWindows = () => {}

  function publish(next: UpdateStatus) {
    status = next
    publisher.publish('updates.status', { status })
  }
  function forgetStaged() {
    phase.staged = undefined
    stagedSince = 0
  }
  /** Shows a downloaded build as ready again after a check has replaced its status. */
  function tellStaged() {
    if (phase.staged && !phase.installing && status?.type !== 'downloaded') publish({ type: 'downloaded', version: phase.staged.version })
  }
  function tellFailure(message: string, notifyUser: boolean) {
    publish({ type: 'error', message, notifyUser })
    setTimeout(tellStaged, notifyUser ? FAILURE_STANDS_MS : 0).unref()
  }
  function settleWaiters(settled: DownloadSettled) {
    for (const settle of Array.from(waiters)) settle(settled)
  }
  /** The app stays: the next quit asks again, the windows are shown, and a new install can be requested. */
  function endInstall() {
    withdrawQuit()
    restoreWindows()
    installRequest = undefined
    phase.installing = false
  }

  port.listen({
    available(release) {
      logger.info(`Update available: ${release.version}`)
      if (phase.installing) return
      const isForStaged = !isNewerThanStaged(release.version, phase.staged?.version)
      downloadFailure = undefined
      phase.pendingNewer = isForStaged ? undefined : release
      if (!isForStaged) forgetStaged()
      publish({ type: 'available', notifyUser: notify, version: release.version })
      tellStaged()
    },
    notAvailable() {
      if (phase.installing) return
      publish({ type: 'not-available', notifyUser: notify })
      tellStaged()
    },
    progress(percent) {
      const version = phase.pendingNewer?.version
      if (!phase.installing) publish({ type: 'downloading', progress: percent, ...(version !== undefined && { version }) })
    },
    downloaded(release) {
      logger.info(`Downloaded ${release.version}`)
      phase.staged = release
      stagedSince = now()
      if (phase.pendingNewer && !isNewerThanStaged(phase.pendingNewer.version, release.version)) phase.pendingNewer = undefined
      tellStaged()
      settleWaiters({ type: 'downloaded' })
    },
    failed(error, during) {
      logger.error('Updater error:', error)
      const { message } = error
      // A check that fails late doesn't affect the install that went ahead without it.
      if (phase.installing && during !== 'install') return
      // Nor does a failed check just before the install, if a build is ready.
      if (phase.verifying && phase.staged && during === 'check') return
      if (during !== 'check') {
        phase.pendingNewer = undefined
        downloadFailure = message
      }
      const wasInstalling = phase.installing
      if (wasInstalling) {
        installFailure = message
        endInstall()
      }
      tellFailure(message, wasInstalling || notify)
      if (during !== 'check') settleWaiters({ type: 'failed', message })
    },
  })

  async function runCheck() {
    const before = phase.staged?.version
    checking += 1
    try {
      const result = await port.checkForUpdates({ download: before === undefined })
      let download = result?.download
      if (before !== undefined && !phase.installing && result?.isUpdateAvailable && isNewerThanStaged(result.updateInfo.version, before)) {
        logger.info(`Downloading ${result.updateInfo.version} over the staged build`)
        download = port.downloadUpdate()
      }
      download?.catch((error: unknown) => logger.info(`Update download did not complete: ${String(error)}`))
      return result
    } finally {
      checking -= 1
    }
  }

  async function checkForUpdates({ notify: isAsked = false } = {}) {
    if (phase.installing) return true
    notify = isAsked
    const before = status
    try {
      await port.configureFeed()
      publish({ type: 'checking', notifyUser: notify })
      if (!(await port.isActive())) {
        publish({ type: 'inactive', notifyUser: notify })
        return true
      }
      await runCheck()
      hooks.noteChecked?.()
      tellStaged()
      return true
    } catch (error) {
      logger.error('Error checking for updates:', error)
      // The port has already reported most failures itself.
      if (status === before || status?.type === 'checking') tellFailure(messageOf(error), notify)
      return false
    }
  }

  /** The newest release in the feed, if it answers in time. */
  async function verifyLatestVersion(isQuiet: boolean): Promise<string | undefined> {
    if (!(await port.isActive())) return undefined
    phase.verifying = true
    try {
      await port.configureFeed()
      if (!isQuiet) {
        notify = true
        publish({ type: 'checking', notifyUser: true })
      }
      const result = await withinTimeout(runCheck(), verifyTimeoutMs, () => new Error(`No answer within ${verifyTimeoutMs} ms`))
      return result?.isUpdateAvailable ? result.updateInfo.version : undefined
    } catch (error) {
      logger.warn('Pre-install update check failed, using the staged build:', error)
      return undefined
    } finally {
      phase.verifying = false
    }
  }

  const decide = (latest?: string): InstallDecision =>
    resolveInstallDecision({
      running: runningVersion,
      latest,
      pending: phase.pendingNewer?.version,
      staged: phase.staged?.version,
    })

  function awaitDownloadSettled(milliseconds: number): Promise<DownloadSettled> {
    if (!phase.pendingNewer && downloadFailure !== undefined) return Promise.resolve({ type: 'failed', message: downloadFailure })
    return new Promise((resolve) => {
      const settle = (settled: DownloadSettled) => {
        clearTimeout(timer)
        waiters.delete(settle)
        resolve(settled)
      }
      const timer = setTimeout(() => settle({ type: 'timeout' }), milliseconds)
      waiters.add(settle)
    })
  }

  function reportNonInstall(decision: Exclude<InstallDecision, { type: 'install' }>, notifyUser: boolean): InstallOutcome {
    if (decision.type === 'defer') {
      logger.info(`Deferring install: ${decision.version} supersedes the staged build`)
      return { type: 'deferred', version: decision.version }
    }
    if (decision.type === 'nothing-staged') logger.warn('Install requested with no staged update')
    else {
      logger.warn(`Discarding staged ${decision.version}: ${runningVersion} is already installed`)
      forgetStaged()
    }
    publish({ type: 'not-available', notifyUser })
    return { type: 'no-update' }
  }

  async function runInstall(mode: InstallMode | undefined): Promise<InstallOutcome> {
    const isQuiet = mode !== undefined
    let decision = decide(await verifyLatestVersion(isQuiet))
    const deadline = performance.now() + downloadWaitMs
    const waitedFor = new Set<string>()
    while (decision.type === 'defer' && !waitedFor.has(decision.version) && performance.now() < deadline) {
      const { version } = decision
      waitedFor.add(version)
      logger.info(`Waiting for ${version} to download before installing`)
      const settled = await awaitDownloadSettled(deadline - performance.now())
      decision = decide(await verifyLatestVersion(isQuiet))
      if (settled.type === 'failed' && decision.type === 'nothing-staged') {
        logger.warn(`Nothing left to install after ${version} failed to download`)
        tellFailure(settled.message, true)
        return settled
      }
    }
    if (decision.type !== 'install') return reportNonInstall(decision, !isQuiet)

    if (!(await (mode ? mode.confirm(decision.version) : confirmQuit()))) {
      tellStaged()
      return { type: 'quit-canceled' }
    }
    // While the person was being asked, a newer release may have replaced the downloaded one.
    decision = decide()
    if (decision.type !== 'install') {
      withdrawQuit()
      return reportNonInstall(decision, !isQuiet)
    }
    return installStaged(mode !== undefined)
  }

  async function installStaged(automatic: boolean): Promise<InstallOutcome> {
    installFailure = undefined
    phase.installing = true
    const { installNotice: notice } = hooks
    publish({ type: 'installing', ...(notice !== undefined && { notice }), notifyUser: true })
    try {
      restoreWindows = await farewell()
      logger.info(`Quitting to install the staged update${automatic ? ' while the app is not in use' : ''}`)
      await port.install({ automatic })
    } catch (error) {
      logger.error('The update was not installed', error)
      if (error instanceof StagedUpdateRejectedError) forgetStaged()
      endInstall()
      tellFailure(messageOf(error), true)
      return { type: 'failed', message: messageOf(error) }
    }
    const failure = installFailure
    installFailure = undefined
    return failure === undefined ? { type: 'installing' } : { type: 'failed', message: failure }
  }

  async function quitAndInstall(mode?: InstallMode): Promise<InstallOutcome> {
    if (installRequest) {
      logger.info('Install already requested, joining the in-flight request')
      const isForNobody = isAutomatic && !mode
      const outcome = await installRequest
      // An automatic restart stopped because the person was using the app. Now they ask for one themselves, so try again.
      return isForNobody && outcome.type === 'quit-canceled' ? quitAndInstall() : outcome
    }
    logger.info('Install requested')
    isAutomatic = mode !== undefined
    const request = runInstall(mode)
    installRequest = request
    const isOver = () => {
      if (installRequest === request) installRequest = undefined
    }
    // Once the app is quitting, the request stays, so that later calls join it.
    request.then(({ type }) => {
      if (type !== 'installing') isOver()
    }, isOver)
    return request
  }

  return {
    status: () => status,
    checkForUpdates,
    quitAndInstall,
    installAsksForPassword: async () => (await port.asksForPassword?.()) ?? false,
    facts() {
      if (checking || phase.pendingNewer || phase.installing || phase.verifying) return { type: 'busy' }
      return phase.staged ? { type: 'ready', stagedSince, version: phase.staged.version } : { type: 'none' }
    },
  }
}
