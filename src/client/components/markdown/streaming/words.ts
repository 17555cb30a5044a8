import type { Element, ElementContent } from 'hast'

/** What stays whole: its text is measured, coloured or drawn by others. */
export const OPAQUE_TAGS: ReadonlySet<string> = new Set(['code', 'details', 'pre', 'svg', 'math', 'table'])

/**
 * An element with each of its words in a span of its own. The style sheet washes a span in when it comes, so words that stand do not
 * move.
 */
export function animateChildren(node: Element): Element {
  if (OPAQUE_TAGS.has(node.tagName)) return node
  const children = node.children.flatMap((child): ElementContent[] => {
    if (child.type === 'text') return splitIntoWords(child.value)
    return [child.type === 'element' ? animateChildren(child) : child]
  })
  return { ...node, children }
}

export function splitIntoWords(text: string): ElementContent[] {
  return text
    .split(/(\s+)/)
    .filter(Boolean)
    .map((piece) => {
      const word = { type: 'text', value: piece } as const
      return /^\s/.test(piece) ? word : { type: 'element', tagName: 'span', properties: { dataStreamWord: '' }, children: [word] }
    })
}
