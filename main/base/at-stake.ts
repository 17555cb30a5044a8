import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import type { AtStake, EndingScope } from '../../src/shared/at-stake-words.ts'
import { captureFor } from './capture-exception.ts'

/** Says what one room would lose or have to stop if something ended now. */
export type Holds = (scope: EndingScope) => readonly AtStake[] | Promise<readonly AtStake[]>

/** What all rooms say. */
export const holders = joint<readonly Holds[]>('holders', [])

/** Pages that hang are given up earlier. */
const ANSWERED_WITHIN_MS = 4000
const UNKNOWN: readonly AtStake[] = [{ kind: 'unknown', name: '', fate: 'kept' }]

/**
 * The one place that knows what would be lost if the app, a window, a chat or a page ended now. Ask it before ending something. Never
 * rejects: a fault in one room must not keep the person from quitting.
 */
export async function whatWouldBeLost(scope: EndingScope): Promise<AtStake[]> {
  const answers = holders().map(async (holds) => {
    try {
      return await withinTimeout(Promise.resolve(holds(scope)), ANSWERED_WITHIN_MS, () => UNKNOWN)
    } catch (error) {
      captureFor('at-stake')(error)
      return UNKNOWN
    }
  })
  return (await Promise.all(answers)).flat()
}

/** What would be lost if the app itself ended something or loaded it anew, without asking. Of pages, that is all that the person entered. */
export const lostUnasked = async (scope: EndingScope): Promise<AtStake[]> =>
  (await whatWouldBeLost(scope)).filter(({ fate, kind }) => fate === 'lost' || kind === 'entries')
