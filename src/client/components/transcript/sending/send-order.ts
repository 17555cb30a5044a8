import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
/** A person's context is read in moments; one that never comes must not hold up what was written after it. */
export const PREPARE_WAIT_MS = 10_000

const notRead = () => new Error('What goes with the message could not be read in time')

/** Makes a chat's requests in the order in which they were asked for, however long each has to wait for what goes with it. */
export function createSendOrder(waitMs = PREPARE_WAIT_MS) {
  let before: Promise<unknown> = Promise.resolve()
  return async <Prepared, Answer>(prepared: Promise<Prepared>, request: (prepared: Prepared) => Promise<Answer>): Promise<Answer> => {
    const isOut = Promise.withResolvers<void>()
    const turn = before
    before = isOut.promise
    try {
      const [ready] = await Promise.all([withinTimeout(prepared, waitMs, notRead), turn])
      // On its way before the next one's turn comes; the main process keeps the order in which they arrive.
      const answer = request(ready)
      isOut.resolve()
      return await answer
    } finally {
      // One that was refused must not overtake for those behind it either.
      void turn.then(() => isOut.resolve())
    }
  }
}
