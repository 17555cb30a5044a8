import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { redactPending } from '../reports/redaction/redact-pending.ts'
import { knownSignedInPeople, signedInPeople } from '../reports/redaction/signed-in-people.ts'
import { clearPendingProblem, listPendingProblems } from './problems-store.ts'

/** What the bell asks about problems of earlier runs. */
export const pendingProblems = {
  dismiss: procedure.input(z.object({ fingerprint: z.string() })).handler(({ input }) => clearPendingProblem(input.fingerprint)),
  live: {
    /** As they would go now: they were kept before anybody knew who is signed in. */
    pending: procedure.handler(({ signal }) => {
      // Asked once for each sign-in: without a network the answer takes seconds, which no dismissed problem is to stay for.
      let asked: Promise<unknown> | undefined
      const changes = [
        (onChange: () => void) => publisher.subscribe('problems.updated', onChange),
        (onChange: () => void) =>
          publisher.subscribe('session.apiBearerToken.updated', () => {
            asked = undefined
            onChange()
          }),
      ]
      async function read() {
        if (!listPendingProblems().length) return []
        await (asked ??= signedInPeople())
        return redactPending(listPendingProblems(), knownSignedInPeople())
      }
      return distinct(liveRead({ changes, read, signal }))
    }),
  },
}
