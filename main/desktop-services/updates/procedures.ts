import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import type { AppUpdater } from './updater.ts'

/** What windows ask of the updater. */
export function updateProcedures(updater: () => AppUpdater) {
  async function* statuses(signal = new AbortController().signal) {
    // Listening comes first: a status that is published as this one is sent is not lost.
    const next = publisher.subscribe('updates.status', signal)
    const now = updater().status()
    if (now) yield now
    for await (const { status } of next) yield status
  }
  return {
    updates: {
      live: { status: procedure.handler(({ signal }) => statuses(signal)) },
      /** So that the button can say so first. */
      installAsksForPassword: procedure.handler(() => updater().installAsksForPassword()),
    },
    preferences: {
      checkForUpdates: procedure.handler(() => updater().checkForUpdates({ notify: true })),
      quitAndInstall: procedure.handler(() => updater().quitAndInstall()),
    },
  }
}
