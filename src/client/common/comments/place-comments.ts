import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { clipExcerpt, type StagedComment } from './staged-comments.ts'

type Placed = Partial<Pick<StagedComment, 'cells' | 'excerpt' | 'lines' | 'target'>>

/** Updates where comments are and what is there, as far as `now` knows it. */
export const placeComments =
  (now: (ask: StagedComment) => Placed | undefined) =>
  (asks: readonly StagedComment[]): readonly StagedComment[] => {
    const next = asks.map((ask) => {
      const placed = { ...ask, ...now(ask) }
      if (placed.excerpt !== undefined) placed.excerpt = clipExcerpt(placed.excerpt)
      return deepEqual(placed, ask) ? ask : placed
    })
    return next.some((ask, index) => ask !== asks[index]) ? next : asks
  }
