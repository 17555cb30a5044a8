import type { Element, ElementContent } from 'hast'

const NUMBER = String.raw`[+\-−]?\d[\d.,'’]*`
/** A number with what it counts, before or after it: "€ 1,149", "1.28 kg". */
const AMOUNT = new RegExp(
  String.raw`((?:\p{Sc}|(?<!\p{L})[A-Z]{3})[ \u202f]${NUMBER}|${NUMBER}[ \u202f](?:[%‰]|\p{Sc}|°?\p{L}{1,3}(?![\p{L}\d])))`,
  'u',
)

/** A row in which no line breaks between a number and its unit. */
export function withWholeAmounts<Node extends Element>(node: Node): Node {
  if (node.tagName === 'code') return node
  const children = node.children.flatMap((child): ElementContent[] => {
    if (child.type === 'element') return [withWholeAmounts(child)]
    if (child.type !== 'text' || !/\d/.test(child.value)) return [child]
    return child.value
      .split(AMOUNT)
      .map((value, index): ElementContent => {
        const text = { type: 'text', value } as const
        return index % 2 ? { type: 'element', tagName: 'span', properties: { className: ['whitespace-nowrap'] }, children: [text] } : text
      })
      .filter((piece) => piece.type !== 'text' || piece.value)
  })
  return { ...node, children }
}
