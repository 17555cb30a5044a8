import { InputRule } from '@milkdown/kit/prose/inputrules'
import type { Attrs, Node, ResolvedPos } from '@milkdown/kit/prose/model'
import { TextSelection, type Transaction } from '@milkdown/kit/prose/state'
import { canJoin, findWrapping } from '@milkdown/kit/prose/transform'
import { $inputRule } from '@milkdown/kit/utils'
import { hasOwnNumbers, numbersIn } from '../sync/item-numbers.ts'
import { NUMBERS_TYPED } from './list-numbers.ts'

// What turns a line into another block when it is typed at the line's start. Headings, list items and cells may start with any sign: in them,
// “4. May” is a date.

/** A marker, and the space that ends it. */
const typedMarker = (marker: RegExp, change: (tr: Transaction, marker: string, start: number) => Transaction | null) =>
  $inputRule(
    () =>
      new InputRule(marker, ({ doc, tr }, [typed], from, to) => {
        const $from = doc.resolve(from)
        const isLine = $from.parent.type.name === 'paragraph' && !/^(?:list_item|table_)/.test($from.node(-1).type.name)
        return isLine ? change(tr.delete(from, to), typed.trim(), from) : null
      }),
  )

const typedHeading = typedMarker(/^#{1,6} $/, (tr, { length: level }, start) =>
  tr.setBlockType(start, start, tr.doc.type.schema.nodes.heading, { level }),
)
const typedQuote = typedMarker(/^> $/, (tr, _marker, start) => wrap(tr, start, 'blockquote'))
const typedBullet = typedMarker(/^[-*+] $/, (tr, _marker, start) => wrap(tr, start, 'bullet_list'))

/** A list begins with 1. Any other number is a date or a year, unless it goes on with the list right above. */
const typedNumber = typedMarker(/^\d{1,9}\. $/, (tr, marker, start) => {
  const number = Number.parseInt(marker, 10)
  const above = blockAbove(tr.doc.resolve(start))
  const isNext = above?.type.name === 'ordered_list' && (numbersIn(above).at(-1) ?? 0) + 1 === number
  return isNext || number === 1 ? wrap(tr, start, 'ordered_list', { order: number }, isNext) : null
})

const blockAbove = ($pos: ResolvedPos): Node | null => $pos.doc.resolve($pos.before()).nodeBefore

/** Puts the line at `start` into a new block, which becomes part of the same kind of block above it. */
function wrap(tr: Transaction, start: number, name: string, attrs: Attrs | null = null, joins = true): Transaction | null {
  const type = tr.doc.type.schema.nodes[name]
  const range = tr.doc.resolve(start).blockRange()
  const wrapping = range && findWrapping(range, type, attrs)
  if (!wrapping) return null
  const isSame = blockAbove(tr.doc.resolve(start))?.type === type
  tr.wrap(range, wrapping)
  return joins && isSame && canJoin(tr.doc, start - 1) ? tr.join(start - 1) : tr
}

/**
 * A marker typed at the start of an item, out of habit, is the one that it already has. Another number may be a date: in a new item, it takes
 * the place of the editor's own, and from then on each item has its number. Any other sign belongs to the words.
 */
const typedAgain = $inputRule(
  () =>
    new InputRule(/^(?:-|\d{1,9}\.) $/, ({ doc, tr }, [typed], from, to) => {
      const $from = doc.resolve(from)
      if (!isItemStart($from)) return null
      const list = $from.node(-2)
      const at = $from.index(-2)
      const numbers = list.type.name === 'ordered_list' ? numbersIn(list) : undefined
      if (typed === (numbers ? `${numbers[at]}. ` : '- ')) return tr.delete(from, to)
      if (typed === '- ' || !numbers) return null
      // Items that count may all have a 1 in the file, and must keep it.
      const isNew = $from.parent.content.size === to - from && (typed !== '1. ' || list.childCount === 2)
      if (!isNew && !hasOwnNumbers(list)) return null
      const start = $from.before(-2)
      const own = numbers.with(at, Number.parseInt(typed, 10))
      tr.setNodeAttribute(start, 'order', 1).setMeta(NUMBERS_TYPED, true)
      list.forEach((_, offset, i) => tr.setNodeAttribute(start + 1 + offset, 'number', own[i]))
      return tr.delete(from, to)
    }),
)

const isItemStart = ($pos: ResolvedPos) => $pos.depth > 2 && $pos.node(-1).type.name === 'list_item' && $pos.index(-1) === 0

/** Brackets at the start of an item make it a task. */
const typedTask = $inputRule(
  () =>
    new InputRule(/^\[([ x])\] $/, ({ doc, tr }, [, sign], from, to) => {
      const $from = doc.resolve(from)
      if (!isItemStart($from) || typeof $from.node(-1).attrs.checked === 'boolean') return null
      return tr.delete(from, to).setNodeAttribute($from.before(-1), 'checked', sign === 'x')
    }),
)

/** A line of dashes becomes a horizontal line when Return ends it, and the text continues below. */
const typedDivider = $inputRule(
  () =>
    new InputRule(/^-{3,}\n$/, ({ doc, schema: { nodes }, tr }, _match, from, to) => {
      const $from = doc.resolve(from)
      const index = $from.index(-1)
      if ($from.parent.type !== nodes.paragraph || !$from.node(-1).canReplaceWith(index, index + 1, nodes.hr)) return null
      const start = $from.before()
      // The text after the caret moves to the new line.
      const rest = $from.parent.copy($from.parent.content.cut(doc.resolve(to).parentOffset))
      tr.replaceWith(start, $from.after(), [nodes.hr.create(), rest])
      return tr.setSelection(TextSelection.create(tr.doc, start + 2))
    }),
)

export const typedBlocks = [typedHeading, typedQuote, typedBullet, typedNumber, typedAgain, typedTask, typedDivider]
