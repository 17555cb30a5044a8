import { isHistoryTransaction } from '@milkdown/kit/prose/history'
import { Plugin } from '@milkdown/kit/prose/state'
import { $prose } from '@milkdown/kit/utils'

/** If an item in the middle of a numbered list becomes a paragraph, the items below it keep counting. */
export const listNumbers = $prose(
  () =>
    new Plugin({
      appendTransaction(transactions, { selection: { $from: $old } }, { doc, selection: { $from }, tr }) {
        if (!transactions.some(({ docChanged }) => docChanged) || transactions.some(isHistoryTransaction)) return null
        const list = $old.depth > 2 ? $old.node(-2) : undefined
        if (list?.type.name !== 'ordered_list' || !$from.depth) return null
        const [above, below] = [doc.resolve($from.before()).nodeBefore, doc.resolve($from.after()).nodeAfter]
        const isSplit = above?.type === list.type && below?.type === list.type && above.childCount + below.childCount < list.childCount
        if (!isSplit || below.attrs.order !== list.attrs.order) return null
        return tr.setNodeAttribute($from.after(), 'order', Number(above.attrs.order) + above.childCount)
      },
    }),
)
