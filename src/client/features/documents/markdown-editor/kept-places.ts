import { Plugin, PluginKey } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'

/** A range of the document that is tracked while something else is in progress, such as copying a file. */
interface Place {
  from: number
  to: number
  /** All of it was deleted, or replaced as a whole. */
  isGone: boolean
}

type Change = { keep: symbol; from: number; to: number } | { drop: symbol }

const key = new PluginKey<ReadonlyMap<symbol, Place>>('kept-places')

export const keptPlaces = $prose(
  () =>
    new Plugin<ReadonlyMap<symbol, Place>>({
      key,
      state: {
        init: () => new Map(),
        apply(transaction, places) {
          const change = transaction.getMeta(key) as Change | undefined
          if (!change && (!transaction.docChanged || !places.size)) return places
          const next = new Map<symbol, Place>()
          for (const [id, { from, isGone, to }] of places) {
            const [start, end] = [transaction.mapping.mapResult(from, 1), transaction.mapping.mapResult(to, -1)]
            // An empty range is just a position, which can't be deleted.
            const isLost = from < to && (start.pos >= end.pos || (start.deletedAfter && end.deletedBefore))
            next.set(id, { from: start.pos, to: Math.max(start.pos, end.pos), isGone: isGone || isLost })
          }
          if (change && 'keep' in change) next.set(change.keep, { from: change.from, to: change.to, isGone: false })
          else if (change) next.delete(change.drop)
          return next
        },
      },
    }),
)

export interface KeptPlace {
  /** The current range, or undefined once it is gone. */
  now(): { from: number; to: number } | undefined
  release(): void
}

export function keepPlace(view: EditorView, from: number, to: number): KeptPlace {
  const id = Symbol('place')
  view.dispatch(view.state.tr.setMeta(key, { keep: id, from, to } satisfies Change))
  return {
    now() {
      const place = view.isDestroyed ? undefined : key.getState(view.state)?.get(id)
      return place && !place.isGone ? { from: place.from, to: place.to } : undefined
    },
    release() {
      if (!view.isDestroyed) view.dispatch(view.state.tr.setMeta(key, { drop: id } satisfies Change))
    },
  }
}
