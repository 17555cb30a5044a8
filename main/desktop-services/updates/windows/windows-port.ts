/*
 * Decides how a Windows installation gets its updates, and carries them out. The files around the
 * running program select one of two ways: Velopack's own updater, or a move to Velopack for a copy
 * with an older uninstaller. Both ways pass their differences to one shared routine, which reads
 * the feed, downloads the package, checks its signatures and hands the result to the release port.
 * A staged file travels together with its feed entry, so its hash can be compared again just
 * before the installation starts.
 */
import { existsSync } from 'node:fs'
import { copyFile, mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { isNewer } from '@tesselwick/shared/version-order.ts'
import { readText } from '../../../base/files/read-text.ts'
import { downloadFile } from '../feed/download.ts'
import { hashFile } from '../hash-file.ts'
import type { InstallerServices } from '../installer.ts'
import { StagedUpdateRejectedError, type UpdaterPort } from '../port.ts'
import { createReleasePort, type Fetching, type NoteRequest } from '../release-port.ts'
import { startDetached } from '../start-detached.ts'
import { hasFeedFile, newestFullRelease, openFeedFile, fullReleaseOf, type FullRelease } from './feed-files.ts'
import { recentMoveFailure, reportMoveToVelopack, startMove } from './move.ts'
import { settleOpenWith } from './open-with.ts'
import { TEST_UPDATE_FEED, VELOPACK_FEED } from './settings.ts'
import { verifyPackageSignatures } from './signatures.ts'

const OPEN_WITH_AFTER_MS = 5000
const ASK_LIMIT_MS = 30_000
const MAX_FEED_BYTES = 16 * 1024 * 1024

type WindowsServices = InstallerServices & {
  flavor: 'release' | 'local' | 'preview'
  channel: () => string | undefined
  runningVersion: string
  noteRequest: NoteRequest
  run: RunProgram
  logger: Pick<Logger, 'info' | 'warn' | 'error'>
  executable?: string
  localAppData?: string
}

/** The folder in which Velopack installed the app. Recognized by its content, so that a copy elsewhere is found too. */
export function velopackRoot(executable: string, platform: NodeJS.Platform = process.platform, exists = existsSync): string | undefined {
  if (platform !== 'win32') return undefined
  const current = path.win32.dirname(executable)
  const root = path.win32.dirname(current)
  // For `C:\Apps\T\current\T.exe` the root is `C:\Apps\T`, which must contain `Update.exe`, while
  // `sq.version` must be in `current` itself.
  const isInstall =
    path.win32.basename(current).toLowerCase() === 'current' &&
    exists(path.win32.join(root, 'Update.exe')) &&
    exists(path.win32.join(current, 'sq.version'))
  return isInstall ? root : undefined
}

/** The uninstaller that an older kind of installer left next to the app. */
function olderUninstaller(executable: string): string | undefined {
  const file = path.win32.join(path.win32.dirname(executable), `Uninstall ${APP_NAME}.exe`)
  return existsSync(file) ? file : undefined
}

/** Undefined in a copy that no installer made. */
export function createWindowsPort(services: WindowsServices): { kind: 'velopack' | 'bridge'; port: UpdaterPort } | undefined {
  const { logger, run, userDataDir, executable = process.execPath } = services
  const root = velopackRoot(executable)
  // Velopack is tried first, so a leftover uninstaller doesn't send such an installation through
  // the move again.
  if (root !== undefined) {
    reportMoveToVelopack(userDataDir, logger)
    const settle = () => settleOpenWith(executable, run).catch((error: unknown) => logger.warn('Could not register Open With', error))
    // The timer doesn't keep the process alive, and a failed registration ends as a warning
    // because `settle` catches it.
    setTimeout(() => void settle(), OPEN_WITH_AFTER_MS).unref()
    return { kind: 'velopack', port: velopackPort(services, executable, root) }
  }
  const uninstaller = olderUninstaller(executable)
  if (uninstaller === undefined) return undefined
  reportMoveToVelopack(userDataDir, logger)
  return { kind: 'bridge', port: bridgePort(services, executable, uninstaller) }
}

function velopackPort(services: WindowsServices, executable: string, root: string): UpdaterPort {
  return packagePort(services, {
    executable,
    folder: path.join(root, 'packages'),
    takes: (version) => isNewer(version, services.runningVersion),
    // Velopack's updater waits for the app to quit, installs the new version and starts it.
    install: ({ file }) =>
      startDetached({
        program: path.join(root, 'Update.exe'),
        args: ['apply', '--waitPid', String(process.pid), '--package', file],
        cwd: root,
      }),
  })
}

function bridgePort(services: WindowsServices, executable: string, uninstaller: string): UpdaterPort {
  const { localAppData = process.env.LOCALAPPDATA, userDataDir } = services
  const folder = path.join(userDataDir, 'velopack-move')
  const updater = path.join(folder, 'Update.exe')
  // Kept in memory only: `takeUpdater` sets it during a fetch and `install` passes it on, so a
  // fetch must come first.
  let updaterHash = ''
  return packagePort(services, {
    executable,
    folder,
    // The version isn't compared, because a move may also install the version that is already
    // running. Without a local data folder there is no place to move to, and a recent failure
    // delays the next attempt.
    takes: () => localAppData !== undefined && !recentMoveFailure(userDataDir),
    async takeUpdater(file) {
      await copyFile(file, updater)
      // Hashes the unpacked file whose signature was just checked, not the copy, so a copy that
      // differs won't match.
      updaterHash = await sha256Of(file)
    },
    async install({ file, release }) {
      // `takes` refuses every release while `localAppData` is undefined, so `find` offers none
      // that could get here without it.
      const root = path.win32.join(localAppData!, APP_NAME)
      const checked = { package: file, packageHash: release.SHA256, updater, updaterHash }
      await startMove({ ...checked, version: release.Version, root, executable, uninstaller }, { userDataDir })
    },
  })
}

type Staged = { file: string; release: FullRelease }
type Way = {
  executable: string
  folder: string
  /** Whether this installation updates to that version. */
  takes: (version: string) => boolean
  takeUpdater?: (file: string) => Promise<void>
  install: (staged: Staged) => Promise<void>
}

function packagePort(services: WindowsServices, { executable, folder, takes, takeUpdater, install }: Way): UpdaterPort {
  const { flavor, channel, runningVersion, noteRequest, leave, logger, run } = services
  // The test feed wins in local and preview builds. Without one, a local build uses
  // `VELOPACK_FEED`, and a preview gets an empty feed, which turns `isActive` off.
  const trial = flavor === 'release' ? '' : TEST_UPDATE_FEED
  const feed = trial || (flavor === 'preview' ? '' : VELOPACK_FEED)

  async function newest(): Promise<FullRelease | undefined> {
    const name = `releases.${channel() ?? 'latest'}.json`
    // One time limit covers both the question whether the file exists and its opening.
    const signal = AbortSignal.timeout(ASK_LIMIT_MS)
    if (!(await hasFeedFile(feed, name, signal))) return undefined
    const { stream } = await openFeedFile(feed, name, signal)
    const told: unknown = JSON.parse((await readText(new Response(stream), MAX_FEED_BYTES)).replace(/^\uFEFF/, ''))
    // Two steps: the first picks a version, the second returns its entry, or undefined if the
    // entry is unusable, such as one whose file name leads to another folder.
    const version = newestFullRelease(told, runningVersion)
    return version === undefined ? undefined : fullReleaseOf(told, version)
  }

  async function fetchPackage(release: FullRelease, how: Fetching): Promise<Staged> {
    const file = path.join(folder, release.FileName)
    await mkdir(folder, { recursive: true })
    // A missing or unreadable file gives undefined, which never equals the hash, so it is
    // downloaded. A complete package from an earlier attempt is used again.
    if ((await sha256Of(file).catch(() => undefined)) !== release.SHA256.toUpperCase()) {
      await downloadFile({
        ...how,
        ask: async ({ signal }) => new Response((await openFeedFile(feed, release.FileName, signal)).stream),
        to: file,
        algorithm: 'sha256',
        digest: Buffer.from(release.SHA256, 'hex').toString('base64'),
        size: release.Size,
      })
    }
    try {
      // Runs for a package that was already on disk too, so that `takeUpdater` also gets its file
      // after a restart.
      await verifyPackageSignatures(file, { executable: path.win32.basename(executable), logger, run, takeUpdater })
    } catch (error) {
      // Otherwise the next fetch would find a matching hash and keep using the refused file.
      await rm(file, { force: true })
      throw error
    }
    return { file, release }
  }

  return createReleasePort<FullRelease, Staged>({
    configureFeed() {},
    isActive: () => feed !== '',
    async find() {
      // A release that `takes` refuses is still reported as the newest, but not as newer.
      const release = await newest()
      const info = release && { version: release.Version }
      return release && takes(release.Version) ? { newer: release, newest: info } : { newest: info }
    },
    infoOf: ({ Version: version }) => ({ version }),
    // A version published again with other content counts as a different release.
    isSame: (one, other) => one.SHA256 === other.SHA256,
    fetch: fetchPackage,
    noteRequest,
    async install(staged) {
      // The signatures were checked for exactly this file, so make sure that it hasn't changed.
      if (!staged || (await sha256Of(staged.file).catch(() => undefined)) !== staged.release.SHA256.toUpperCase()) {
        if (staged) await rm(staged.file, { force: true })
        throw new StagedUpdateRejectedError()
      }
      // The order matters: if `install` throws, the app stays open. Velopack's updater waits for
      // this process to end, so `leave` is what lets it continue.
      await install(staged)
      leave()
    },
  })
}

/**
 * Upper case, so feed hashes must be converted before they are compared. Rejects if the file can't
 * be read.
 */
const sha256Of = async (file: string) => (await hashFile(file, 'sha256')).digest('hex').toUpperCase()
