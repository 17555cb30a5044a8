import type { InstallOutcome, UpdateStatus } from '../../../src/shared/updates.ts'
import { publisher } from '../../base/publisher.ts'

export type AppUpdater = {
  /** The last one published. */
  status(): UpdateStatus
  /** Never throws: how it went is told by the status. */
  checkForUpdates(options?: { notify?: boolean }): Promise<void>
  quitAndInstall(): Promise<InstallOutcome>
  /** The system will ask for the person's password before it installs. */
  installAsksForPassword(): boolean
}

export function createAppUpdater(): AppUpdater {
  let current: UpdateStatus = { type: 'inactive', notifyUser: false }
  function publish(status: UpdateStatus) {
    current = status
    publisher.publish('updates.status', { status })
  }
  return {
    status: () => current,
    async checkForUpdates({ notify = false } = {}) {
      publish({ type: 'inactive', notifyUser: notify })
    },
    async quitAndInstall() {
      return { type: 'no-update' }
    },
    installAsksForPassword: () => false,
  }
}
