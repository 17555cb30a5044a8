import type { EditorView } from '@milkdown/kit/prose/view'
import { NodeSelection } from '@milkdown/kit/prose/state'
import { scrollingAncestorOf } from '../../../../../kit/hooks/use-near-viewport.ts'
import { keepPlace } from '../../kept-places.ts'
import { isList } from '../block-kinds.ts'
import { moveTo, blockTargetAt, type BlockTarget } from '../change-block.ts'
import { blockAt, blockElementAt, firstLineOf, slotBeside, topBlockAt, type Slot } from './block-at.ts'
import { scaleOf } from '../../../../../kit/tools/scale-of.ts'

/** A press becomes a drag once the pointer has moved this far. */
const DRAG_FROM_PX = 4
/** Within this distance of an edge the document scrolls, faster the closer the pointer is. */
const SCROLL_EDGE_PX = 56

/** Handles a press on a block's grip. Resolves when the pointer is released, to whether it was a drag. Escape cancels the drag. */
export function dragBlock(view: EditorView, root: HTMLElement, target: BlockTarget, press: PointerEvent): Promise<boolean> {
  const scroller = scrollingAncestorOf(root)
  const line = Object.assign(document.createElement('div'), { className: 'md-drop-line' })
  const place = keepPlace(view, target.pos, target.pos + target.node.nodeSize)
  const over = new AbortController()
  const { signal } = over
  let y = press.clientY
  let frame = 0

  const now = () => {
    const range = place.now()
    return range && blockTargetAt(view.state.doc, range.from)
  }
  const follow = () => {
    frame = requestAnimationFrame(follow)
    const box = scroller?.getBoundingClientRect()
    if (box) {
      const speed = Math.min(0, y - box.top - SCROLL_EDGE_PX) + Math.max(0, y - box.bottom + SCROLL_EDGE_PX)
      if (speed) scroller?.scrollBy({ behavior: 'instant', top: speed / 4 })
    }
    const dragged = now()
    const slot = dragged && slotAt(view, dragged, y)
    line.hidden = !slot
    if (slot) line.style.top = `${(slot.y - root.getBoundingClientRect().top) / scaleOf(root)}px`
  }
  const begin = () => {
    view.dispatch(view.state.tr.setSelection(NodeSelection.create(view.state.doc, target.pos)))
    root.append(line)
    follow()
  }

  return new Promise((resolve) => {
    const end = (isDropped: boolean) => {
      cancelAnimationFrame(frame)
      over.abort()
      line.remove()
      const dragged = now()
      const slot = frame && isDropped && dragged ? slotAt(view, dragged, y) : undefined
      place.release()
      const still = slot && dragged && blockTargetAt(view.state.doc, dragged.pos)
      if (slot && still) moveTo(view, still, slot.pos)
      resolve(frame > 0)
    }
    window.addEventListener(
      'pointermove',
      ({ clientY }) => {
        y = clientY
        if (!frame && Math.abs(y - press.clientY) > DRAG_FROM_PX) begin()
      },
      { signal },
    )
    window.addEventListener('pointerup', () => end(true), { signal })
    window.addEventListener('pointercancel', () => end(false), { signal })
    window.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopPropagation()
        end(false)
      },
      { capture: true, signal },
    )
  })
}

/** A list item can be dropped among other items or, as a list of its own, between blocks. Other blocks can only go between blocks. */
function slotAt(view: EditorView, { node, pos }: BlockTarget, y: number): Slot | undefined {
  const isItem = node.type.name === 'list_item'
  const near = isItem ? blockAt(view, y) : topBlockAt(view, y)
  const element = near && blockElementAt(view, near.pos)
  if (!near || !element || (near.pos >= pos && near.pos < pos + node.nodeSize)) return undefined
  return slotBeside(near, element, y, isItem && isList(near.parent) ? firstLineOf(element, 1) : undefined)
}
