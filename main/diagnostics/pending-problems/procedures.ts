import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { redactPending } from '../reports/redaction/redact-pending.ts'
import { knownSignedInPeople, signedInPeople } from '../reports/redaction/signed-in-people.ts'
import { clearPendingProblem, listPendingProblems } from './problems-store.ts'

/** The procedures by which the bell shows problems of earlier runs. */
export const pendingProblems = {
  dismiss: procedure.input(z.object({ fingerprint: z.string() })).handler(({ input }) => clearPendingProblem(input.fingerprint)),
  live: {
    /** The problems as a report would contain them now. They were stored before it was known who is signed in. */
    pending: procedure.handler(({ signal }) => {
      // Asked only once per sign-in. Without a network the answer takes seconds, during which a dismissed problem would stay visible.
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
