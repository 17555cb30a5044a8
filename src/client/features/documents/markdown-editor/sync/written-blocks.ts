import { Fragment, type Node } from '@milkdown/kit/prose/model'
import { meaningOf } from './block-keys.ts'

const isBareLine = (node: Node) => node.type.name === 'paragraph' && node.childCount === 0

/**
 * A block without empty list items, such as those that Return creates. They are written to the file once they contain text. Returns
 * undefined if no item remains, and the same block if there is nothing to remove.
 */
function withoutEmptyItems(block: Node): Node | undefined {
  if (block.isTextblock || block.isLeaf) return block
  const inside = block.children.flatMap((child) => {
    const isBare = child.type.name === 'list_item' && child.childCount === 1 && isBareLine(child.child(0))
    return isBare ? [] : (withoutEmptyItems(child) ?? [])
  })
  if (!inside.length) return undefined
  return inside.length === block.childCount && inside.every((child, i) => child === block.child(i))
    ? block
    : block.copy(Fragment.from(inside))
}

/** A block as it should be written, or undefined if it is empty. If the file already had empty items, as forms do, they stay. */
export function writtenBlock(block: Node, before?: Node): Node | undefined {
  if (!meaningOf(block)) return undefined
  return before && withoutEmptyItems(before) !== before ? block : withoutEmptyItems(block)
}
