import { getDefaultStore } from 'jotai'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { TakenComments } from '../transcript/sending/use-conversation-sends.ts'
import {
  type CommentDestination,
  isFor,
  leavingCommentsAtom,
  type StagedComment,
  stagedAsksAtom,
} from '../../../common/comments/staged-comments.ts'
import { nameOf } from '../../../../shared/host-path.ts'

/** Takes the asks for the message that a composer is sending now. Returns undefined if there are none. */
export function takeComments(destination: CommentDestination, store = getDefaultStore()): TakenComments | undefined {
  const taken = store.get(stagedAsksAtom).filter((ask) => isFor(ask, destination) && !store.get(leavingCommentsAtom).has(ask.id))
  const part = asksPart(taken)?.asks
  if (!part) return undefined
  const ids = new Set(taken.map(({ id }) => id))
  const land = () => store.set(leavingCommentsAtom, (leaving) => leaving.difference(ids))
  store.set(leavingCommentsAtom, (leaving) => leaving.union(ids))
  return {
    part,
    done() {
      store.set(stagedAsksAtom, (asks) => asks.filter(({ id }) => !ids.has(id)))
      land()
    },
    giveBack: land,
  }
}

/**
 * The part of a message that lists its asks, in order, or undefined if there are none. The main process adds how the agent can reach each
 * file.
 */
function asksPart(asks: readonly StagedComment[]): DataParts['asks'] | undefined {
  if (!asks.length) return undefined
  return {
    asks: asks.map(({ context, excerpt, instruction, path, target }) => ({
      file: { name: nameOf(path), path },
      target,
      instruction: instruction.trim(),
      ...(excerpt && { excerpt }),
      ...(context && { context }),
    })),
  }
}
