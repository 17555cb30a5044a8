import type { Element, Nodes } from 'hast'

/** Visits a node and everything in it, parents first. */
export function eachElement(node: Nodes, visit: (element: Element) => void): void {
  if (node.type === 'element') visit(node)
  if ('children' in node) for (const child of node.children) eachElement(child, visit)
}
