import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey, type Transaction } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import type { DocRange } from '../sync/merge.ts'
import { flushTyping } from '../sync/sync-editor.ts'

/** How long another writer's changes stay highlighted. */
const AGENT_FLASH_MS = 2000

interface Flashes {
  ranges: readonly DocRange[]
  /** Changes with each merge. */
  turn: number
}

const key = new PluginKey<Flashes>('agent-flash')
const CLEAR = 'flash-clear'

/** Marks the ranges that a merge changes, to be highlighted. */
export const tagFlashes = (transaction: Transaction, ranges: readonly DocRange[]): Transaction => transaction.setMeta(key, ranges)

/** Highlights the blocks that another writer changed. */
export const agentFlashes = $prose(
  () =>
    new Plugin<Flashes>({
      key,
      state: {
        init: () => ({ ranges: [], turn: 0 }),
        apply(transaction, flashes) {
          if (transaction.getMeta(CLEAR)) return { ...flashes, ranges: [] }
          const told = transaction.getMeta(key) as readonly DocRange[] | undefined
          if (told) return { ranges: told, turn: flashes.turn + 1 }
          if (!transaction.docChanged || !flashes.ranges.length) return flashes
          const ranges = flashes.ranges.map(({ from, to }) => ({
            from: transaction.mapping.map(from, -1),
            to: transaction.mapping.map(to, 1),
          }))
          return { ...flashes, ranges }
        },
      },
      props: {
        decorations(state) {
          const ranges = key.getState(state)?.ranges
          if (!ranges?.length) return null
          const lit = changedBlocks(state.doc, ranges).map(({ from, to }) => Decoration.node(from, to, { class: 'agent-flash' }))
          return DecorationSet.create(state.doc, lit)
        },
      },
      view(view) {
        let unlit: ReturnType<typeof setTimeout> | undefined
        const begin = () => {
          clearTimeout(unlit)
          unlit = setTimeout(clear, AGENT_FLASH_MS)
        }
        function clear() {
          // Changing the block's decoration would interrupt the character being composed.
          if (view.composing) return begin()
          flushTyping(view)
          return view.dispatch(view.state.tr.setMeta(CLEAR, true))
        }
        return {
          update(_view, before) {
            if (key.getState(view.state)?.turn !== key.getState(before)?.turn) begin()
          },
          destroy: () => clearTimeout(unlit),
        }
      },
    }),
)

/** The innermost blocks that hold the changed ranges: of a list, only the changed items. */
function changedBlocks(parent: Node, ranges: readonly DocRange[], start = 0): DocRange[] {
  const found: DocRange[] = []
  parent.forEach((block, offset) => {
    const [from, to] = [start + offset, start + offset + block.nodeSize]
    // A block that only touches a changed range is a neighbour.
    if (!ranges.some((range) => to > range.from && from < range.to)) return
    const inner = block.isTextblock ? [] : changedBlocks(block, ranges, from + 1)
    found.push(...(inner.length ? inner : [{ from, to }]))
  })
  return found
}
