import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
const DRIVE_ANSWER_MS = 1500
export const UNANSWERED = Symbol('unanswered')

/** Running looks, keyed by path. */
export type Looks<Answer> = Map<string, Promise<Answer>>

/**
 * The answer of a look at a disk, or undefined if it takes too long. A disk that stopped answering isn't asked again while the first look
 * still waits.
 */
export async function inAMoment<Answer>(
  hostPath: string,
  look: (hostPath: string) => Promise<Answer>,
  underWay: Looks<Answer>,
  momentMs = DRIVE_ANSWER_MS,
): Promise<Answer | typeof UNANSWERED> {
  let answer = underWay.get(hostPath)
  if (!answer) {
    answer = look(hostPath).finally(() => underWay.delete(hostPath))
    underWay.set(hostPath, answer)
  }
  return withinTimeout(answer, momentMs, (): typeof UNANSWERED => UNANSWERED)
}
