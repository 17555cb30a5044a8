import type { Element as HastElement, ElementContent, Properties } from 'hast'
import type { ClipboardForms } from '../../../kit/tools/clipboard-forms.ts'
import { lastingAddress } from '../../../../shared/lasting-addresses.ts'
import { textOfNode } from '../pipeline/text-of.ts'
import { formsOfTree } from './forms-of-tree.ts'

/** Both forms of what a range of the page holds, as far as it can be selected. */
export const formsOfRange = (range: Range): Required<ClipboardForms> =>
  formsOfTree({ type: 'root', children: withoutLoneParts(contentOf(rootOf(range), range)) })

/** The part of the page to copy from. Rows and items are only of use within their table or list, and words keep their emphasis. */
function rootOf({ commonAncestorContainer: within }: Range): Node {
  let root = within instanceof Element ? within : (within.parentElement ?? within)
  while (root instanceof Element && root.parentElement && root.matches(PARTS)) root = root.parentElement
  return root
}
const PARTS = 'thead, tbody, tr, a, b, code, del, em, i, s, strong, sub, sup, u, .katex *'
const WHOLES = 'table, ul, ol, .katex'

const contentOf = (root: Node, range: Range): ElementContent[] =>
  root instanceof Element && !root.matches(WHOLES) ? childrenOf(root, range) : partOf(root, range)

/** A single item or cell is copied as its words. */
function withoutLoneParts(nodes: ElementContent[]): ElementContent[] {
  const [only] = nodes
  return (nodes.length === 1 && only.type === 'element' && /^(?:table|[ou]l)$/.test(only.tagName) && loneContent(only)) || nodes
}

function loneContent({ children, tagName }: HastElement): ElementContent[] | undefined {
  if (/^(?:t[dh]|li)$/.test(tagName)) return children
  const [first, ...more] = children.filter((child) => textOfNode(child).trim())
  return first?.type === 'element' && !more.length ? loneContent(first) : undefined
}

function childrenOf(node: Element, range: Range, isInLine = false): ElementContent[] {
  const style = getComputedStyle(node)
  // Code has its own line breaks.
  const isLine = isInLine || style.display.startsWith('inline-') || node.localName === 'pre'
  return Array.from(node.childNodes).flatMap((child) =>
    child instanceof Text ? textOf(child, range, style) : partOf(child, range, isLine),
  )
}

function partOf(node: Node, range: Range, isInLine = false): ElementContent[] {
  if (!(node instanceof Element) || !range.intersectsNode(node) || node.matches(HEADERS)) return []
  const { display, textAlign, userSelect, visibility } = getComputedStyle(node)
  if (display === 'none' || visibility === 'hidden') return []
  if (node.matches('.katex')) return [{ type: 'text', value: node.querySelector('annotation')?.textContent ?? node.textContent ?? '' }]
  const isOwnText = node.matches('img, input, br, hr, svg, video, audio, canvas')
  if (isOwnText && userSelect === 'none') return []
  const children = isOwnText ? [] : childrenOf(node, range, isInLine)
  // What can't be selected leaves no empty boxes.
  if (!isOwnText && !children.length && !node.matches('td, th')) return []
  return [
    {
      type: 'element',
      tagName: tagNameOf(node, display, isInLine),
      properties: { ...propertiesOf(node), align: SIDES[textAlign] },
      children,
    },
  ]
}

/** A drafted message is copied as its subject and text. Its recipients only are if they are selected by themselves. */
const HEADERS = '[data-slot="message-card"] > dl'
const SIDES: Readonly<Record<string, string | undefined>> = { center: 'center', left: 'left', right: 'right' }

/** The style sheets decide whether a box is a line of its own. */
function tagNameOf({ localName }: Element, display: string, isInLine: boolean): string {
  if (!/^(?:span|div|button|label|section)$/.test(localName)) return localName
  return isInLine || /^(?:inline|contents)/.test(display) ? 'span' : 'div'
}

function textOf(node: Text, range: Range, { userSelect, whiteSpaceCollapse }: CSSStyleDeclaration): ElementContent[] {
  if (userSelect === 'none' || !range.intersectsNode(node)) return []
  const end = node === range.endContainer ? range.endOffset : node.length
  const value = node.data.slice(node === range.startContainer ? range.startOffset : 0, end)
  return value ? [{ type: 'text', value, ...(/^(?:preserve|break-spaces)/.test(whiteSpaceCollapse) && { data: { isKept: true } }) }] : []
}

function propertiesOf(node: Element): Properties {
  if (node instanceof HTMLImageElement) return { src: lastingAddress(node.src), alt: node.alt }
  if (node instanceof HTMLInputElement) return { checked: node.checked }
  return Object.fromEntries(
    (['href', 'start', 'value', 'colSpan', 'rowSpan'] as const).flatMap((name) => {
      const value = node.getAttribute(name)
      return value === null ? [] : [[name, value]]
    }),
  )
}
