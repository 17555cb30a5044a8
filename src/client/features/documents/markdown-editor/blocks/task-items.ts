import { listItemSchema } from '@milkdown/kit/preset/commonmark'
import { extendListItemSchemaForTask } from '@milkdown/kit/preset/gfm'
import type { Node } from '@milkdown/kit/prose/model'
import type { NodeView } from '@milkdown/kit/prose/view'
import { $view } from '@milkdown/kit/utils'

/** New lists are written without blank lines between their items. */
export const tightItems = extendListItemSchemaForTask.extendSchema((before) => (ctx) => {
  const items = before(ctx)
  return { ...items, attrs: { ...items.attrs, spread: { ...items.attrs?.spread, default: false } } }
})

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
