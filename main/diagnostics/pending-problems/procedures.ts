import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { redactPending } from '../reports/redaction/redact-pending.ts'
import { signedInPeople } from '../reports/redaction/signed-in-people.ts'
import { clearPendingProblem, listPendingProblems } from './problems-store.ts'

/** What the bell asks about problems of earlier runs. */
export const pendingProblems = {
  dismiss: procedure.input(z.object({ fingerprint: z.string() })).handler(({ input }) => clearPendingProblem(input.fingerprint)),
  live: {
    pending: procedure.handler(({ signal }) =>
      distinct(
        liveRead({
          changes: [
            (onChange) => publisher.subscribe('problems.updated', onChange),
            (onChange) => publisher.subscribe('session.apiBearerToken.updated', onChange),
          ],
          read: asTheyGo,
          signal,
        }),
      ),
    ),
  },
}

/** They were kept before anybody knew who is signed in. The person is shown what would go now. */
async function asTheyGo() {
  if (!listPendingProblems().length) return []
  const { people } = await signedInPeople()
  return redactPending(listPendingProblems(), people)
}
