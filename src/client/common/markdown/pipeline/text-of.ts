import type { Nodes } from 'hast'

/** The text of an element and everything in it, at any depth. */
export function textOfNode(node: Nodes | undefined): string {
  let text = ''
  const waiting = node ? [node] : []
  for (let next = waiting.pop(); next; next = waiting.pop())
    if (next.type === 'text') text += next.value
    else if ('children' in next) for (const child of next.children.toReversed()) waiting.push(child)
  return text
}
