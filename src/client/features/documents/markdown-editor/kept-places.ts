import { Plugin, PluginKey, type Transaction } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'

/** A range of the document that is tracked while something else is in progress, such as copying a file. */
interface Place {
  from: number
  to: number
  /** All of it was deleted, or replaced as a whole. It is only a position now. */
  isGone: boolean
  /** Where the caret would be if the person hadn't gone on since. */
  caret: number
}

type Change = { keep: symbol; place: Place } | { drop: symbol }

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
          // What the person types at a place stands behind it. What arrives for an earlier place stands before it.
          let side: 1 | -1 = -1
          for (const [id, { caret, from, isGone, to }] of places) {
            if (change && 'drop' in change && change.drop === id) {
              side = 1
              continue
            }
            const [start, end] = [
              transaction.mapping.mapResult(from, from < to ? 1 : side),
              transaction.mapping.mapResult(to, from < to ? -1 : side),
            ]
            const isLost = from < to && (start.pos >= end.pos || (start.deletedAfter && end.deletedBefore))
            const at = isLost ? transaction.mapping.map(side < 0 ? from : to, side) : start.pos
            next.set(id, { from: at, to: isLost ? at : end.pos, isGone: isGone || isLost, caret: transaction.mapping.map(caret, side) })
          }
          if (change && 'keep' in change) next.set(change.keep, change.place)
          return next
        },
      },
    }),
)

export interface KeptPlace {
  /** The current range, or undefined once it is gone. */
  now(): { from: number; to: number } | undefined
  /**
   * Puts there what it was kept for, and releases it. If the range is gone, it goes where that began. The caret comes along, unless the person has
   * gone on writing.
   */
  fill(put: (transaction: Transaction, range: { from: number; to: number }) => unknown): void
  release(): void
}

export function keepPlace(view: EditorView, from: number, to: number): KeptPlace {
  const id = Symbol('place')
  const place = { from, to, isGone: false, caret: view.state.selection.from }
  view.dispatch(view.state.tr.setMeta(key, { keep: id, place } satisfies Change))
  return {
    now() {
      const place = view.isDestroyed ? undefined : key.getState(view.state)?.get(id)
      return place && !place.isGone ? { from: place.from, to: place.to } : undefined
    },
    fill(put) {
      const place = view.isDestroyed ? undefined : key.getState(view.state)?.get(id)
      if (!place) return
      const { selection, tr } = view.state
      put(tr, place)
      if (selection.from === place.caret) tr.scrollIntoView()
      else tr.setSelection(selection.map(tr.doc, tr.mapping))
      view.dispatch(tr.setMeta(key, { drop: id } satisfies Change))
    },
    release() {
      if (!view.isDestroyed) view.dispatch(view.state.tr.setMeta(key, { drop: id } satisfies Change))
    },
  }
}
