import { listItemSchema } from '@milkdown/kit/preset/commonmark'
import { extendListItemSchemaForTask } from '@milkdown/kit/preset/gfm'
import { keymap } from '@milkdown/kit/prose/keymap'
import type { Attrs, Node } from '@milkdown/kit/prose/model'
import { splitListItem } from '@milkdown/kit/prose/schema-list'
import { Selection } from '@milkdown/kit/prose/state'
import type { NodeView } from '@milkdown/kit/prose/view'
import { $prose, $view } from '@milkdown/kit/utils'
import { countsUp, itemNumbers } from '../sync/item-numbers.ts'
import { isList } from './block-kinds.ts'

/**
 * New lists are written without blank lines between their items. An item can begin with any block, such as a heading or a table, and can have
 * a number of its own.
 */
const itemSchema = extendListItemSchemaForTask.extendSchema((before) => (ctx) => {
  const { parseDOM = [], toDOM = () => ['li', {}, 0], ...items } = before(ctx)
  return {
    ...items,
    content: 'block+',
    attrs: {
      ...items.attrs,
      number: { default: null, validate: 'number|null' },
      spread: { ...items.attrs?.spread, default: false },
    },
    parseDOM: parseDOM.map(({ getAttrs, ...rule }) => ({
      ...rule,
      getAttrs: (dom) => {
        const attrs = getAttrs?.(dom) ?? null
        return attrs && { ...attrs, number: ownNumberOf(dom) }
      },
    })),
    toDOM(node) {
      const [tag, attrs, ...inside] = toDOM(node) as unknown as [string, object, 0]
      return [tag, { ...attrs, value: node.attrs.number, 'data-number': node.attrs.number }, ...inside]
    },
    parseMarkdown: {
      ...items.parseMarkdown,
      runner(state, { checked, children, label, number, spread }, type) {
        const counted = label === undefined ? { label: '•', listType: 'bullet' } : { label: `${Number(label)}.`, listType: 'ordered' }
        state.openNode(type, { ...counted, checked: checked ?? null, number: number ?? null, spread: spread ?? true })
        state.next(children).closeNode()
      },
    },
    toMarkdown: {
      ...items.toMarkdown,
      runner(state, { attrs: { checked, number, spread }, content }) {
        state.openNode('listItem', undefined, { checked, number, spread }).next(content).closeNode()
      },
    },
  }
})
export const itemSyntax = [itemNumbers, itemSchema].flat()

/** Lists copied from elsewhere may tell all their numbers, also if they count. */
function ownNumberOf(item: HTMLElement): number | null {
  if (item.dataset.number) return Number(item.dataset.number)
  if (!item.hasAttribute('value')) return null
  let next = (item.parentElement as HTMLOListElement | null)?.start ?? 1
  const numbers = Array.from(item.parentElement?.children ?? [], (each) => {
    const number = each.hasAttribute('value') ? (each as HTMLLIElement).value : next
    next = number + 1
    return number
  })
  return countsUp(numbers) ? null : (item as HTMLLIElement).value
}

/** What a new item has in common with one beside it: it is still to be done, and gets its own number from its place. */
export const besideItem = ({ attrs }: Node): Attrs => ({ ...attrs, checked: attrs.checked === null ? null : false, number: null })

/** Enter begins a new item. Before the first letter of an item, the new one is the one above. */
export const newItems = $prose(() =>
  keymap({
    Enter(state, dispatch) {
      const { $from } = state.selection
      const item = $from.depth > 1 ? $from.node(-1) : undefined
      const isSpecial = item?.type.name === 'list_item' && (item.attrs.checked || item.attrs.number !== null)
      if (!isSpecial || !$from.parent.content.size) return false
      const isAbove = $from.parentOffset === 0 && $from.index(-1) === 0
      return splitListItem(item.type, isAbove ? item.attrs : besideItem(item))(
        state,
        dispatch && ((tr) => dispatch(isAbove ? tr.setNodeMarkup($from.before(-1), undefined, besideItem(item)) : tr)),
      )
    },
  }),
)

/** Above a list or in it, Delete removes an empty line, and what is below stays as it is. */
export const emptyLines = $prose(() =>
  keymap({
    Delete({ doc, selection: { $from, empty }, tr }, dispatch) {
      if (!empty || $from.parent.type.name !== 'paragraph' || $from.parent.content.size) return false
      const isItem = $from.node(-1).type.name === 'list_item' && $from.node(-1).childCount === 1
      const [start, end] = isItem ? [$from.before(-1), $from.after(-1)] : [$from.before(), $from.after()]
      const below = doc.resolve(end).nodeAfter
      if (!below || !(isItem || isList(below))) return false
      tr.delete(start, end)
      dispatch?.(tr.setSelection(Selection.near(tr.doc.resolve(start))).scrollIntoView())
      return true
    },
  }),
)

/** List items, with a checkbox if they are tasks. */
export const taskItems = $view(listItemSchema.node, () => (item, view, getPos): NodeView => {
  const dom = document.createElement('li')
  const contentDOM = document.createElement('div')
  const box = Object.assign(document.createElement('input'), { type: 'checkbox' })
  box.setAttribute('aria-label', 'Done')
  box.contentEditable = 'false'
  // Clicks must not move the caret.
  box.addEventListener('mousedown', (event) => event.preventDefault())
  box.addEventListener('change', () => {
    const pos = getPos()
    if (pos !== undefined && view.editable) view.dispatch(view.state.tr.setNodeAttribute(pos, 'checked', box.checked))
  })
  dom.append(contentDOM)
  const draw = ({ attrs: { checked, number } }: Node) => {
    const isTask = typeof checked === 'boolean'
    if (number === null) dom.removeAttribute('value')
    else dom.value = number
    dom.classList.toggle('task-list-item', isTask)
    if (isTask) box.checked = checked
    if (isTask && !box.parentNode) dom.prepend(box)
    else if (!isTask) box.remove()
  }
  draw(item)
  return {
    dom,
    contentDOM,
    update(next) {
      if (next.type !== item.type) return false
      draw(next)
      return true
    },
    ignoreMutation: (mutation) => mutation.type !== 'selection' && !contentDOM.contains(mutation.target),
    stopEvent: ({ target }) => target === box,
  }
})
