import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { upgradeProgress } from '../start/upgrade-progress.ts'

export const upgrades = {
  live: {
    /** How many chats of an earlier version have been upgraded, or null if there is nothing to show. */
    progress: procedure.handler(({ signal }) =>
      distinct(
        liveRead({
          changes: [(onChange) => publisher.subscribe('workspace.upgrade-progress', onChange)],
          read: () => upgradeProgress() ?? null,
          signal,
        }),
      ),
    ),
  },
}
