import { getDefaultStore } from 'jotai'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { TakenComments } from '../transcript/sending/use-conversation-sends.ts'
import { captureException } from '../../../common/base/capture.ts'
import {
  type CommentDestination,
  isFor,
  leavingCommentsAtom,
  type StagedComment,
  stagedAsksAtom,
} from '../../../common/comments/staged-comments.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import type { CommentNow } from '../../documents/viewers/comments/comments-now.ts'

/** A file on a slow disk must not hold up the message. */
const FOUND_WITHIN_MS = 3000

/** Finds the places of comments in their files. */
type FindNow = (current: () => readonly StagedComment[]) => Promise<CommentNow[]>
const findNow: FindNow = async (current) => (await import('../../documents/viewers/comments/comments-now.ts')).commentsNow(current)

/** Takes the asks for the message that a composer is sending now. Returns undefined if there are none. */
export function takeComments(destination: CommentDestination, store = getDefaultStore(), find = findNow): TakenComments | undefined {
  const taken = store.get(stagedAsksAtom).filter((ask) => isFor(ask, destination) && !store.get(leavingCommentsAtom).has(ask.id))
  if (!taken.length) return undefined
  const ids = new Set(taken.map(({ id }) => id))
  const part = taken.map(sentAsk)
  const found = find(() => store.get(stagedAsksAtom).filter(({ id }) => ids.has(id))).then(
    (asks) => asks.map(sentAsk),
    (error: unknown) => {
      captureException(error)
      return part
    },
  )
  const land = () => store.set(leavingCommentsAtom, (leaving) => leaving.difference(ids))
  store.set(leavingCommentsAtom, (leaving) => leaving.union(ids))
  return {
    part,
    partNow: withinTimeout(found, FOUND_WITHIN_MS, () => part),
    done() {
      store.set(stagedAsksAtom, (asks) => asks.filter(({ id }) => !ids.has(id)))
      land()
    },
    giveBack: land,
  }
}

/** An ask as the message lists it. The main process adds how the agent can reach the file. */
const sentAsk = ({ context, excerpt, hasChanged, instruction, path, target }: CommentNow): TakenComments['part'][number] => ({
  file: { name: nameOf(path), path },
  target,
  instruction: instruction.trim(),
  ...(excerpt && { excerpt }),
  ...(context && { context }),
  ...(hasChanged && { hasChanged }),
})
