import type { Element, ElementContent, Root } from 'hast'
import type { List, Nodes, Parents, Root as SyntaxRoot } from 'mdast'
import { haveSameItems } from '@tesselwick/shared/have-same-items.ts'
import { numberItems, type Numbered } from '@tesselwick/shared/markdown/item-numbers.ts'
import type { OpenEnd } from '../streaming/open-end.ts'
import { each } from './references.ts'

/** Parses a block as a whole or in parts. */
export type BlockReader = {
  /** Parses a part that no further text can change. */
  settled: (source: string) => BlockPart
  /** Parses the end of the block after `opening`, the lines that open the elements around it. */
  end: (opening: string, written: string) => BlockPart
  elements: (part: BlockPart) => Root
  /** Two readers with equal keys give the same results. */
  key: readonly unknown[]
}
/** A parsed part of a block. While more text is arriving, it includes the source to which the positions of its fences refer. */
export type BlockPart = { syntax: SyntaxRoot; arriving?: string }

/** Keeps what has been parsed of a growing block before its open end. */
export type Growth = { settled?: Settled }
type Settled = {
  source: string
  end: OpenEnd
  key: BlockReader['key']
  /** Undefined for a block whose parts can't be parsed separately. */
  tree?: Root
  /** For each element around the open end, whether it is a list with space between its items. Outermost first. */
  loose: boolean[]
  /** For each of these lists, how far its items have their numbers. */
  numbered: (Numbered | undefined)[]
  /** The tree again, with space in the lists that the text after the open end has made loose. */
  spaced?: { loose: boolean[]; tree: Root }
}

/**
 * The elements of a long block. Only its open end is parsed, and everything before it consists of the same objects as last time. Returns
 * undefined if the block has to be parsed as a whole.
 */
export function growingTree(source: string, end: OpenEnd, growth: Growth, reader: BlockReader): Root | undefined {
  const settled = settle(source, end, growth.settled, reader)
  growth.settled = settled
  if (!settled.tree) return undefined
  const part = reader.end(end.opening, source.slice(end.at))
  const around = openedIn(part.syntax, end.depth)
  const loose = around.map((node, depth) => isLoose(node) || settled.loose[depth])
  space(around, loose)
  goOnCounting(around, settled.numbered)
  const before = haveSameItems(loose, settled.loose) ? settled.tree : spacedTree(settled, loose, reader)
  return join(before, reader.elements(part), end.depth)
}

function settle(source: string, end: OpenEnd, last: Settled | undefined, reader: BlockReader): Settled {
  const known = last && haveSameItems(last.key, reader.key) && source.startsWith(last.source) ? last : undefined
  if (known?.end.at === end.at) return known
  // A tag may have closed since.
  if (known && !known.tree) return settle(source, end, undefined, reader)
  const own = { source: source.slice(0, end.at), end, key: reader.key }
  const part = reader.settled(known ? known.end.opening + source.slice(known.end.at, end.at) : own.source)
  const { syntax } = part
  if (!closesItsTags(syntax)) return { ...own, loose: [], numbered: [] }
  const opened = known ? openedIn(syntax, known.end.depth) : []
  // If a list turns out to be loose, all of its items change.
  if (known && opened.some((node, depth) => isLoose(node) && !known.loose[depth])) return settle(source, end, undefined, reader)
  if (known) space(opened, known.loose)
  const counted = known ? goOnCounting(opened, known.numbered) : []
  const around = lastIn(syntax, end.depth)
  const isSpaced = /\n[ \t>]*\n$/.test(own.source.slice(-200))
  const innermost = around.findLastIndex(({ type }) => type !== 'listItem')
  const loose = around.map((node, depth) => isLoose(node) || (isSpaced && depth === innermost && node.type === 'list'))
  if (known && around.some((node, depth) => node === opened[depth] && loose[depth] !== known.loose[depth]))
    return settle(source, end, undefined, reader)
  space(around, loose)
  const numbered = around.map((node, depth) =>
    node === opened[depth] ? counted[depth] : node.type === 'list' ? numberItems(node.children) : undefined,
  )
  const elements = reader.elements(part)
  const tree = known?.tree ? join(known.tree, elements, known.end.depth) : elements
  return { ...own, loose, numbered, ...(tree && { tree }) }
}

function spacedTree(settled: Settled, loose: boolean[], reader: BlockReader): Root {
  if (settled.spaced && haveSameItems(settled.spaced.loose, loose)) return settled.spaced.tree
  const part = reader.settled(settled.source)
  space(lastIn(part.syntax, settled.end.depth), loose)
  settled.spaced = { loose, tree: reader.elements(part) }
  return settled.spaced.tree
}

/** The elements that the opening lines have created, outermost first. */
function openedIn(syntax: SyntaxRoot, depth: number): Nodes[] {
  return pathIn(syntax, depth, (node) => node.children[node.type === 'listItem' ? 1 : 0])
}
const lastIn = (syntax: SyntaxRoot, depth: number) => pathIn(syntax, depth, (node) => node.children.at(-1))

function pathIn(syntax: SyntaxRoot, depth: number, next: (node: Parents) => Nodes | undefined): Nodes[] {
  const path: Nodes[] = []
  for (let node: Nodes | undefined = syntax; path.length < depth && node && 'children' in node;) {
    node = next(node)
    if (node) path.push(node)
  }
  return path
}

const isLoose = (node: Nodes): boolean => node.type === 'list' && (node.spread === true || node.children.some(({ spread }) => spread))

function space(around: Nodes[], loose: boolean[]): void {
  for (const [depth, node] of around.entries()) if (node.type === 'list' && loose[depth]) (node satisfies List).spread = true
}

/** Numbers the items of lists that began in an earlier part. */
const goOnCounting = (opened: Nodes[], before: Settled['numbered']): Settled['numbered'] =>
  opened.map((node, depth) => {
    if (node.type !== 'list') return undefined
    // An item that goes on as well has its number.
    const isInItem = depth + 1 < opened.length
    return numberItems(isInItem ? node.children.slice(1) : node.children, before[depth])
  })

const TAG = /<(\/?)([a-z][a-z\d-]*)(?:"[^"]*"|'[^']*'|[^"'<>])*?(\/?)>/gi
const VOID = new Set(['br', 'hr', 'img', 'input', 'wbr'])

/** Whether the HTML in a part closes everything that it opens. */
function closesItsTags(syntax: SyntaxRoot): boolean {
  const open: string[] = []
  let isClosed = true
  each(syntax, (node) => {
    if (node.type !== 'html') return
    for (const [, closing, name] of node.value.matchAll(TAG)) {
      const tag = name.toLowerCase()
      if (VOID.has(tag)) continue
      if (!closing) open.push(tag)
      else if (open.pop() !== tag) isClosed = false
    }
  })
  return isClosed && open.length === 0
}

type Parent = Root | Element
const isElement = (node: Parent['children'][number]): node is Element => node.type === 'element'

/** Appends the elements of an end to the ones before it, at the given depth. */
function join<Kind extends Parent>(before: Kind, end: Kind, depth: number): Kind | undefined {
  const added = withoutStandIn(end)
  if (depth === 0) {
    const hasGap = isGap(before.children.at(-1)) && isGap(added[0]) && !isCode(end)
    return { ...before, children: [...before.children, ...added.slice(hasGap ? 1 : 0)] as ElementContent[] }
  }
  const [last, first] = [before.children.findLastIndex(isElement), added.findIndex(isElement)]
  const [into, inner] = [before.children[last], added[first]]
  if (!into || !inner || !isElement(into) || !isElement(inner) || into.tagName !== inner.tagName) return undefined
  const joined = join(into, inner, depth - 1)
  if (!joined) return undefined
  const className = into.properties.className ?? inner.properties.className
  const properties = className ? { ...into.properties, className } : into.properties
  // The position of the end tells whether a fence is still open.
  const whole = { ...joined, properties, ...(inner.data && { data: inner.data, position: inner.position }) }
  return { ...before, children: [...before.children.slice(0, last), whole, ...added.slice(first + 1)] as ElementContent[] }
}

const isGap = (node: Parent['children'][number] | undefined) => node?.type === 'text' && !node.value.trim()
const isCode = (node: Parent) => node.type === 'element' && node.tagName === 'code'

/** Removes the placeholder of the opening lines: the horizontal line in an item, or the header of a table. */
function withoutStandIn(end: Parent): Parent['children'] {
  const tag = end.type === 'element' && { li: 'hr', table: 'thead' }[end.tagName]
  const at = end.children.findIndex(isElement)
  const first = end.children[at]
  return tag && first && isElement(first) && first.tagName === tag ? end.children.slice(at + 1) : end.children
}
