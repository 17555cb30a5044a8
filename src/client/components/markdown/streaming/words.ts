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

/** A longer run of words comes as it is: an element for each of them would be made anew with every word after it. */
const MAX_ENTERING_LENGTH = 10_000

export function splitIntoWords(text: string): ElementContent[] {
  if (text.length > MAX_ENTERING_LENGTH) return [{ type: 'text', value: text }]
  return text
    .split(/(\s+)/)
    .filter(Boolean)
    .map((piece) => {
      const word = { type: 'text', value: piece } as const
      return /^\s/.test(piece) ? word : { type: 'element', tagName: 'span', properties: { dataStreamWord: '' }, children: [word] }
    })
}
