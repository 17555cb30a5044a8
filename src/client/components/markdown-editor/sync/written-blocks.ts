import { Fragment, type Node } from '@milkdown/kit/prose/model'
import { meaningOf } from './block-keys.ts'

const isEmptyLine = (node: Node) => node.type.name === 'paragraph' && node.childCount === 0

/**
 * A block without its list items that hold nothing but an empty line, as Return leaves them behind: they reach the file when
 * something is typed into them. Nothing when no item remains. A block with nothing to leave out is answered itself.
 */
function withoutEmptyItems(block: Node): Node | undefined {
  if (block.isTextblock || block.isLeaf) return block
  const inside = block.children.flatMap((child) => {
    const isBare = child.type.name === 'list_item' && child.childCount === 1 && isEmptyLine(child.child(0))
    return isBare ? [] : (withoutEmptyItems(child) ?? [])
  })
  if (!inside.length) return undefined
  return inside.length === block.childCount && inside.every((child, i) => child === block.child(i))
    ? block
    : block.copy(Fragment.from(inside))
}

/**
 * A block as it is written, or nothing when there is only place in it to type into. Where the file had empty items before, as forms
 * have them, they stay.
 */
export function writtenBlock(block: Node, before?: Node): Node | undefined {
  if (!meaningOf(block)) return undefined
  return before && withoutEmptyItems(before) !== before ? block : withoutEmptyItems(block)
}
