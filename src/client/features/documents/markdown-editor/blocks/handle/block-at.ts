import type { Node } from '@milkdown/kit/prose/model'
import type { EditorView } from '@milkdown/kit/prose/view'
import { isList } from '../block-kinds.ts'
import { blockTargetAt, type BlockTarget } from '../change-block.ts'

/** The block at a height on screen, or else the last one above it. It is a top-level block or a list item. */
export function blockAt(view: EditorView, y: number): BlockTarget | undefined {
  let found = topBlockAt(view, y)
  for (let list = found; list && isList(list.node);) {
    const item = childAt(view, list.node, list.pos + 1, y)
    if (!item) break
    found = item
    const within = childAt(view, item.node, item.pos + 1, y)
    list = within && isList(within.node) ? within : undefined
  }
  return found
}

/** Like `blockAt`, but returns only top-level blocks. */
export const topBlockAt = (view: EditorView, y: number): BlockTarget | undefined => childAt(view, view.state.doc, 0, y)

/** Children are below each other, so a binary search needs only a few measurements. */
function childAt(view: EditorView, parent: Node, start: number, y: number): BlockTarget | undefined {
  const places: number[] = []
  parent.forEach((_, offset) => places.push(start + offset))
  let [low, high] = [0, places.length - 1]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if ((blockElementAt(view, places[middle])?.getBoundingClientRect().top ?? 0) <= y) low = middle
    else high = middle - 1
  }
  return places.length ? blockTargetAt(view.state.doc, places[low]) : undefined
}

/** Where a dragged block would be dropped, and the height of that place on screen. */
export type Slot = { pos: number; y: number }

/** The place before or after a block that is nearer to a height on screen. */
export function slotBeside({ node, pos }: BlockTarget, element: Element, y: number, middle?: number): Slot {
  const { bottom, top } = element.getBoundingClientRect()
  return y < (middle ?? (top + bottom) / 2) ? { pos, y: top } : { pos: pos + node.nodeSize, y: bottom }
}

export function blockElementAt(view: EditorView, pos: number): HTMLElement | undefined {
  const element = view.nodeDOM(pos)
  return element instanceof HTMLElement ? element : undefined
}

/** The middle of a block's first line, on screen. */
export function firstLineOf(element: HTMLElement, scale: number): number {
  const { height, top } = element.getBoundingClientRect()
  const { lineHeight, paddingTop } = getComputedStyle(element)
  return top + Math.min(height, (2 * Number.parseFloat(paddingTop) + (Number.parseFloat(lineHeight) || 24)) * scale) / 2
}
