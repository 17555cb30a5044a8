import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import type { AppUpdater } from './updater.ts'

/** The procedures by which windows use the updater. */
export function updateProcedures(updater: () => AppUpdater) {
  async function* statuses(signal = new AbortController().signal) {
    // Subscribe first, so that a status published while this one is being sent isn't lost.
    const next = publisher.subscribe('updates.status', signal)
    const now = updater().status()
    if (now) yield now
    for await (const { status } of next) yield status
  }
  return {
    updates: {
      live: { status: procedure.handler(({ signal }) => statuses(signal)) },
      /** Lets the button mention the password beforehand. */
      installAsksForPassword: procedure.handler(() => updater().installAsksForPassword()),
    },
    preferences: {
      checkForUpdates: procedure.handler(() => updater().checkForUpdates({ notify: true })),
      quitAndInstall: procedure.handler(() => updater().quitAndInstall()),
    },
  }
}
