import type { Element, ElementContent, Root } from 'hast'

/** What stays whole: its text is measured, coloured or drawn by others. */
const OPAQUE_TAGS = new Set(['code', 'details', 'pre', 'svg', 'math', 'table'])

/** Puts each word of a tree into a span of its own. The style sheet washes a span in when it comes, so words that stand do not move. */
export function animateChildren(node: Element | Root): void {
  node.children = node.children.flatMap((child): ElementContent[] => {
    if (child.type === 'text') return splitIntoWords(child.value)
    if (child.type === 'element' && !OPAQUE_TAGS.has(child.tagName)) animateChildren(child)
    return [child as ElementContent]
  })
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
