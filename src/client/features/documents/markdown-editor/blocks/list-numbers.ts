import { isHistoryTransaction } from '@milkdown/kit/prose/history'
import type { Node } from '@milkdown/kit/prose/model'
import { type EditorState, Plugin, type Transaction } from '@milkdown/kit/prose/state'
import { Mapping } from '@milkdown/kit/prose/transform'
import { $prose } from '@milkdown/kit/utils'
import { hasOwnNumbers, numbersIn } from '../sync/item-numbers.ts'

/** Marks a transaction in which the person has typed the numbers themselves. */
export const NUMBERS_TYPED = 'numbers-typed'

/** Gives items new numbers where their list doesn't tell them. */
export const listNumbers = $prose(
  () =>
    new Plugin({
      appendTransaction(transactions, before, state) {
        if (!transactions.some(({ docChanged }) => docChanged) || transactions.some(isHistoryTransaction)) return null
        if (transactions.some((transaction) => transaction.getMeta(NUMBERS_TYPED))) return null
        // Other programs tell their numbers.
        if (transactions.every((transaction) => transaction.getMeta('addToHistory') === false)) return null
        const tr = numberNewItems(transactions, before.doc, state) ?? countOn(before, state)
        return tr?.docChanged ? tr : null
      },
    }),
)

/** In the caret's list, a new item keeps the number that it gets now, and one that came from elsewhere is counted like the others. */
function numberNewItems(transactions: readonly Transaction[], before: Node, { selection: { $from }, tr }: EditorState) {
  for (let depth = $from.depth; depth > 0; depth--) {
    const list = $from.node(depth)
    if (list.type.name !== 'ordered_list' || !hasOwnNumbers(list)) continue
    const start = $from.before(depth)
    const back = new Mapping(transactions.flatMap(({ mapping }) => mapping.maps)).invert()
    const was = before.nodeAt(back.map(start))
    const isCounted = was?.type === list.type && !hasOwnNumbers(was)
    const numbers = numbersIn(list)
    list.forEach((item, offset, i) => {
      const number = isCounted ? null : numbers[i]
      if (item.attrs.number !== number) tr.setNodeAttribute(start + 1 + offset, 'number', number)
    })
    const isFirst =
      $from.depth === depth + 2 &&
      !$from
        .node(-1)
        .children.slice(0, $from.index(-1))
        .some(({ content }) => content.size)
    if (!isFirst || !$from.parent.content.size) continue
    // Where the line above was deleted, its item now has the words of the next one, whose number belongs to them.
    const wordsWere = before.resolve(back.map($from.start(), 1))
    const [itemWas, taken] = [before.nodeAt(back.map($from.before(-1))), wordsWere.depth > 1 ? wordsWere.node(-1) : undefined]
    const isTaken = taken && taken !== itemWas && taken.type === itemWas?.type && taken.attrs.number !== null
    if (isTaken) tr.setNodeAttribute($from.before(-1), 'number', taken.attrs.number)
  }
  return tr.docChanged ? tr : undefined
}

/** If an item in the middle of a numbered list becomes a paragraph, the items below it keep counting. */
function countOn({ selection: { $from: $old } }: EditorState, { doc, selection: { $from }, tr }: EditorState) {
  const list = $old.depth > 2 ? $old.node(-2) : undefined
  if (list?.type.name !== 'ordered_list' || hasOwnNumbers(list) || !$from.depth) return undefined
  const [above, below] = [doc.resolve($from.before()).nodeBefore, doc.resolve($from.after()).nodeAfter]
  const isSplit = above?.type === list.type && below?.type === list.type && above.childCount + below.childCount < list.childCount
  if (!isSplit || below.attrs.order !== list.attrs.order) return undefined
  return tr.setNodeAttribute($from.after(), 'order', Number(above.attrs.order) + above.childCount)
}
