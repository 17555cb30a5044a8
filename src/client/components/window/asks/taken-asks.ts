/*
 * Takes a composer's asks for one message in two steps: they are marked as leaving first, and
 * removed only once `done` is called. `giveBack` just lifts the mark, so they show in the composer
 * again.
 */
import { getDefaultStore } from 'jotai'
import type { TakenAsks } from '../../transcript/sending/use-conversation-sends.ts'
import { asksPart } from './asks-part.ts'
import { isFor, leavingAsksAtom, stagedAsksAtom, type AskDestination } from './staged-asks.ts'

/** What goes with the message that a composer sends now; nothing for none. */
export function takeAsks(destination: AskDestination, store = getDefaultStore()): TakenAsks | undefined {
  const taken = store.get(stagedAsksAtom).filter((ask) => isFor(ask, destination) && !store.get(leavingAsksAtom).has(ask.id))
  const part = asksPart(taken)?.asks
  if (!part) return undefined
  // Fixed now, so asks staged during sending are untouched.
  const ids = new Set(taken.map(({ id }) => id))
  const land = () => store.set(leavingAsksAtom, (leaving) => leaving.difference(ids))
  store.set(leavingAsksAtom, (leaving) => leaving.union(ids))
  return {
    part,
    done() {
      // Removed before the mark is lifted; the other way round they would briefly be free to take
      // again.
      store.set(stagedAsksAtom, (asks) => asks.filter(({ id }) => !ids.has(id)))
      land()
    },
    giveBack: land,
  }
}
