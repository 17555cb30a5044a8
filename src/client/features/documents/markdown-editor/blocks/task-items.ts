import { listItemSchema } from '@milkdown/kit/preset/commonmark'
import { extendListItemSchemaForTask } from '@milkdown/kit/preset/gfm'
import { keymap } from '@milkdown/kit/prose/keymap'
import type { Node } from '@milkdown/kit/prose/model'
import { splitListItem } from '@milkdown/kit/prose/schema-list'
import type { NodeView } from '@milkdown/kit/prose/view'
import { $prose, $view } from '@milkdown/kit/utils'

/** New lists are written without blank lines between their items. An item can begin with any block, such as a heading or a table. */
export const tightItems = extendListItemSchemaForTask.extendSchema((before) => (ctx) => {
  const items = before(ctx)
  return { ...items, content: 'block+', attrs: { ...items.attrs, spread: { ...items.attrs?.spread, default: false } } }
})

/** What Enter begins after a ticked task is still to be done. Before the task's first letter, the new item is the one above. */
export const openTasks = $prose(() =>
  keymap({
    Enter(state, dispatch) {
      const { $from } = state.selection
      const item = $from.depth > 1 ? $from.node(-1) : undefined
      if (item?.type.name !== 'list_item' || !item.attrs.checked || !$from.parent.content.size) return false
      const isAbove = $from.parentOffset === 0
      return splitListItem(item.type, { ...item.attrs, checked: isAbove })(
        state,
        dispatch && ((tr) => dispatch(isAbove ? tr.setNodeAttribute($from.before(-1), 'checked', false) : tr)),
      )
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
  const draw = ({ attrs: { checked } }: Node) => {
    const isTask = typeof checked === 'boolean'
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
