import type { Element, ElementContent, Nodes, Root, RootContent, Text } from 'hast'
import { cellAttributes } from '../../../kit/tools/cell-figures.ts'
import { escapedHtml, LINED_TABLE, type ClipboardForms } from '../../../kit/tools/clipboard-forms.ts'
import { countedList, numbersIn } from '../pipeline/list-numbers.ts'
import { textOfNode } from '../pipeline/text-of.ts'

declare module 'hast' {
  interface TextData {
    /** Whether the text's own spaces and line breaks are shown. */
    isKept?: boolean
  }
}

/**
 * Both forms of an element tree for the clipboard. They hold what the text says and how it is built, without the window's fonts and colours,
 * so that it looks like the text around it wherever it is pasted.
 */
export function formsOfTree(tree: Root): Required<ClipboardForms> {
  const nodes = plain(tree.children)
  return { html: htmlOf(nodes), text: textOfBlocks(nodes) }
}

/** Both forms of words that somebody typed. */
export const formsOfWords = (value: string): Required<ClipboardForms> =>
  formsOfTree({ type: 'root', children: [element('p', [{ type: 'text', value, data: { isKept: true } }])] })

/** The elements that others understand, with their attributes. Of all others, only the content is copied. */
const ATTRIBUTES: Readonly<Record<string, readonly string[] | undefined>> = {
  ...Object.fromEntries(
    'b blockquote br code dd del div dl dt em h1 h2 h3 h4 h5 h6 hr i ins kbd mark p pre s strong sub sup tbody thead tr u ul table'
      .split(' ')
      .map((tag) => [tag, []]),
  ),
  a: ['href'],
  img: ['src', 'alt', 'width'],
  li: ['value'],
  ol: ['start'],
  td: ['align', 'colSpan', 'rowSpan'],
  th: ['align', 'colSpan', 'rowSpan'],
}
/** Addresses that lead to the same place from anywhere. */
const LEADS_ANYWHERE = /^(?:https?|mailto|tel):/i
const SHOWS_ANYWHERE = /^(?:https?|data|file):/i

const plain = (nodes: readonly RootContent[]): ElementContent[] => nodes.flatMap(plainNode)

function plainNode(given: RootContent): ElementContent[] {
  if (given.type === 'text' || given.type === 'raw') return [given]
  if (given.type !== 'element') return []
  const node = given.tagName === 'ol' ? countedList(given) : given
  const { properties, tagName } = node
  if ('dataFootnoteBackref' in properties || tagName === 'svg') return []
  if (hasClass(node, 'katex')) return [{ type: 'text', value: sourceOfFormula(node) }]
  if (tagName === 'input') return [{ type: 'text', value: properties.checked ? '☑' : '☐' }]
  if (tagName === 'img' && !SHOWS_ANYWHERE.test(String(properties.src))) return [{ type: 'text', value: String(properties.alt ?? '') }]
  const children = plain(node.children)
  if (tagName === 'summary' || hasClass(node, 'katex-display')) return [element('p', children)]
  // A box around other blocks says nothing.
  if (tagName === 'div' && children.every((child) => isBlock(child) || !textOfNode(child).trim())) return children
  const names = ATTRIBUTES[tagName]
  if (!names || (tagName === 'a' && !LEADS_ANYWHERE.test(String(properties.href)))) return children
  const kept = names.flatMap((name) => (properties[name] == null ? [] : [[name, properties[name]] as const]))
  const looks = tagName === 'table' ? LINED_TABLE : tagName === 'td' ? cellAttributes(textOfNode(node).trim()) : {}
  const items = tagName === 'ul' ? children.map(withOneMark) : children
  return [{ ...element(tagName, items), properties: { ...Object.fromEntries(kept), ...looks } }]
}

/** A box to tick stands in place of an item's bullet. */
const withOneMark = (item: ElementContent): ElementContent =>
  item.type === 'element' && /^\s*[☐☑]/.test(textOfNode(item)) ? { ...item, properties: { style: 'list-style-type: none' } } : item

export const element = (tagName: string, children: ElementContent[]): Element => ({ type: 'element', tagName, properties: {}, children })

const hasClass = ({ properties: { className } }: Element, name: string) => Array.isArray(className) && className.includes(name)

/** A drawn formula holds its text twice, and its source once. */
function sourceOfFormula(formula: Element): string {
  const find = (node: Nodes): Nodes | undefined => {
    if (node.type === 'element' && node.tagName === 'annotation') return node
    if (!('children' in node)) return undefined
    for (const child of node.children) {
      const found = find(child)
      if (found) return found
    }
    return undefined
  }
  return textOfNode(find(formula) ?? formula).trim()
}

const EMPTY = new Set(['br', 'hr', 'img'])

const htmlOf = (nodes: readonly ElementContent[], isCode = false): string =>
  nodes
    .map((node) => {
      if (node.type === 'text') return node.data?.isKept && !isCode ? htmlOfKept(node) : escapedHtml(node.value)
      if (node.type === 'raw') return node.value
      if (node.type !== 'element') return ''
      const { children, properties, tagName } = node
      const attributes = Object.entries(properties).map(([name, value]) => ` ${name.toLowerCase()}="${escapedHtml(String(value))}"`)
      const opening = `<${tagName}${attributes.join('')}>`
      return EMPTY.has(tagName) ? opening : `${opening}${htmlOf(children, isCode || tagName === 'pre')}</${tagName}>`
    })
    .join('')

const htmlOfKept = ({ value }: Text) =>
  escapedHtml(value)
    .replaceAll('\t', '    ')
    .replace(/^ | (?= )/gm, '\u00A0')
    .replace(/\r?\n/g, '<br>')

const isBlock = (node: ElementContent) => node.type === 'element' && BLOCKS.has(node.tagName)
const BLOCKS = new Set('blockquote dd div dl dt h1 h2 h3 h4 h5 h6 hr li ol p pre table tbody thead tr ul'.split(' '))
/** Blocks that are lines unless they hold others. */
const LINES = new Set(['dd', 'div', 'dt', 'li'])

/** Some blocks as text. A line stands right below the one before it, and there is an empty one between all others. */
type Written = { text: string; isLine: boolean }

/** Lists and quotes look as in a mail, links have their addresses, and tabs stand between a table's cells. */
const textOfBlocks = (nodes: readonly ElementContent[], isItem = false): string => write(nodes, isItem).text

function write(nodes: readonly ElementContent[], isItem = false): Written {
  let text = ''
  let line = ''
  let [isLine, wasLine] = [true, true]
  const add = (block: Written) => {
    if (!block.text) return
    text += text && (block.isLine && wasLine ? '\n' : '\n\n')
    text += block.text
    wasLine = block.isLine
    isLine &&= block.isLine
  }
  const end = () => {
    add({ text: line.replace(/^\n+|\s+$/g, ''), isLine: true })
    line = ''
  }
  for (const node of nodes) {
    if (node.type !== 'element' || !BLOCKS.has(node.tagName)) {
      line = withInline(line, node)
      continue
    }
    end()
    add(LINES.has(node.tagName) ? write(node.children) : { text: textOfBlock(node), isLine: isItem && isList(node) })
  }
  end()
  return { text, isLine }
}

function textOfBlock(node: Element): string {
  const { children, tagName } = node
  switch (tagName) {
    case 'blockquote':
      return textOfBlocks(children).replace(/^/gm, '> ').replace(/ $/gm, '')
    case 'hr':
      return '---'
    case 'ol':
    case 'ul':
      return textOfList(node)
    case 'pre':
      return textOfNode(node).replace(/\n$/, '')
    case 'table':
      return rowsIn(node).map(textOfRow).join('\n')
    default:
      return textOfBlocks(children)
  }
}

function textOfList(list: Element): string {
  const numbers = numbersIn(list)
  const items = list.children.filter((child): child is Element => child.type === 'element')
  const texts = items.map((item, index) => {
    const marker = list.tagName === 'ol' ? `${numbers[index]}. ` : '- '
    const text = textOfBlocks(item.children, true)
    return marker + text.replace(/\n(?=.)/g, `\n${' '.repeat(marker.length)}`)
  })
  return texts.join(texts.some((text) => text.includes('\n\n')) ? '\n\n' : '\n')
}

const isList = ({ tagName }: Element) => tagName === 'ol' || tagName === 'ul'

const rowsIn = (node: Element): Element[] =>
  node.children.flatMap((child) => (child.type !== 'element' ? [] : child.tagName === 'tr' ? [child] : rowsIn(child)))

const textOfRow = ({ children }: Element) =>
  children
    .filter((child) => child.type === 'element')
    .map((cell) => textOfBlocks(cell.children).replace(/\s*\n\s*|\t/g, ' '))
    .join('\t')

/** Adds what stands in a line to it. Like on the screen, white space counts as one space and none at the beginning. */
function withInline(line: string, node: ElementContent): string {
  if (node.type === 'text') {
    if (node.data?.isKept) return line + node.value
    const words = node.value.replace(/[ \t\r\n\f]+/g, ' ').replaceAll('\u00A0', ' ')
    return line + (/(?:^|\s)$/.test(line) ? words.replace(/^ /, '') : words)
  }
  if (node.type !== 'element') return line
  const { children, properties, tagName } = node
  if (tagName === 'br') return `${line.replace(/ +$/, '')}\n`
  if (tagName === 'img') return line + String(properties.alt ?? '')
  const text = children.reduce(withInline, line)
  if (tagName !== 'a') return text
  const address = String(properties.href)
  const words = text.slice(line.length).trim()
  return !words || [address, address.replace(/^(?:https?:\/\/|mailto:|tel:)/i, '')].includes(words) ? text : `${text} (${address})`
}
