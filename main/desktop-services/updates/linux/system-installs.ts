import { readFileSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { isNewer } from '@tesselwick/shared/version-order.ts'
import { watchOne } from '@tesselwick/workspace/lib/files/watch-devices.ts'
import type { NoteRequest } from '../release-port.ts'
import type { UpdaterEvents, UpdaterPort } from '../port.ts'

/**
 * The files that the package's next version replaces. While the system installs a version, the app starts from them; afterwards, from a copy
 * that stays as it is.
 */
export const PACKAGE_FOLDER = 'package'

type SystemInstalls = {
  runningVersion: string
  /** The folder from which the app starts. Leads to the newest version that the system has installed. */
  startFolder: string
  restart: () => void
  noteRequest: NoteRequest
}

/**
 * Offers a version that the system has installed while the app was running, such as with all its other updates, as one that only needs a
 * restart. Everything else is left to the given port.
 */
export function withSystemInstalls(port: UpdaterPort, { runningVersion, startFolder, restart, noteRequest }: SystemInstalls): UpdaterPort {
  let events: UpdaterEvents | undefined
  const installed = () => {
    const found = versionAt(startFolder)
    return found?.isInstalled && isNewer(found.version, runningVersion) ? { version: found.version } : undefined
  }
  async function downloadUpdate() {
    const release = installed()
    if (!release) return port.downloadUpdate()
    events?.downloaded(release)
  }
  return {
    configureFeed: () => port.configureFeed(),
    isActive: () => installed() !== undefined || port.isActive(),
    async checkForUpdates({ download }) {
      const release = installed()
      if (!release) return port.checkForUpdates({ download })
      events?.available(release)
      return { isUpdateAvailable: true, updateInfo: release, ...(download && { download: downloadUpdate() }) }
    },
    downloadUpdate,
    install({ automatic }) {
      const release = installed()
      if (!release) return port.install({ automatic })
      if (!automatic) noteRequest(release.version)
      restart()
    },
    asksForPassword: () => (installed() ? false : (port.asksForPassword?.() ?? false)),
    listen(given) {
      events = given
      port.listen(given)
    },
  }
}

/** Calls back when the system has installed another version. Does nothing in a copy that didn't come with a package. */
export function watchSystemInstalls(startFolder: string, onInstalled: () => void): void {
  let known = versionAt(startFolder)?.version
  if (known === undefined) return
  const look = () => {
    const found = versionAt(startFolder)
    if (!found?.isInstalled || found.version === known) return
    known = found.version
    onInstalled()
  }
  // If the folder is gone, the app was removed, so there is nothing to install over.
  watchOne(path.dirname(startFolder), { persistent: false }, look, () => {})
}

function versionAt(startFolder: string): { version: string; isInstalled: boolean } | undefined {
  try {
    const folder = realpathSync(startFolder)
    const { version } = JSON.parse(readFileSync(path.join(folder, 'build/release.json'), 'utf8')) as { version?: string }
    // Only a package's release file names its version.
    return version === undefined ? undefined : { version, isInstalled: path.basename(folder) !== PACKAGE_FOLDER }
  } catch {
    return undefined // The app was removed, or is being replaced at this moment.
  }
}
