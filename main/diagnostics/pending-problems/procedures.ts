import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { clearPendingProblem, listPendingProblems } from './problems-store.ts'

/** What the bell asks about problems of earlier runs. */
export const pendingProblems = {
  dismiss: procedure.input(z.object({ fingerprint: z.string() })).handler(({ input }) => clearPendingProblem(input.fingerprint)),
  live: {
    pending: procedure.handler(({ signal }) =>
      distinct(
        liveRead({
          changes: [(onChange) => publisher.subscribe('problems.updated', onChange)],
          read: () => Array.from(listPendingProblems()),
          signal,
        }),
      ),
    ),
  },
}
