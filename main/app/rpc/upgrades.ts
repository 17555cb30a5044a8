import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { answerAboutRoom, upgradeProgress } from '../start/upgrade-progress.ts'

export const upgrades = {
  /** The person's answer if an upgrade lacks room. */
  answer: procedure.input(z.enum(['again', 'without'])).handler(({ input }) => answerAboutRoom(input)),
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
