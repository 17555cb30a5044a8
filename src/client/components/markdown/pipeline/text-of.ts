import type { Nodes } from 'hast'

/** The text of an element with all that it holds. */
export function textOf(node: Nodes | undefined): string {
  if (!node) return ''
  if (node.type === 'text') return node.value
  return 'children' in node ? node.children.map(textOf).join('') : ''
}
