import type { Element, ElementContent, Root } from 'hast'
import type { List, Nodes, Parents, Root as SyntaxRoot } from 'mdast'
import type { OpenEnd } from '../streaming/open-end.ts'
import { each } from './references.ts'

/** How a block is read, whole or in parts. */
export type BlockReader = {
  /** A part that no further text can change. */
  settled: (source: string) => BlockPart
  /** The end of the block, after the lines that open what it stands in. */
  end: (opening: string, written: string) => BlockPart
  elements: (part: BlockPart) => Root
  /** Says whether two readers read alike. */
  key: readonly unknown[]
}
/** While more of it comes, a part names its source, in which the places of its fences count. */
export type BlockPart = { syntax: SyntaxRoot; arriving?: string }

/** What a block that grows has drawn before its open end. */
export type Growth = { settled?: Settled }
type Settled = {
  source: string
  end: OpenEnd
  key: BlockReader['key']
  /** Nothing for a block whose parts cannot be read by themselves. */
  tree?: Root
  /** Which elements around the open end are lists with space between their items, from outside in. */
  loose: boolean[]
  /** The tree once more, with lists that what follows the open end has spaced. */
  spaced?: { loose: boolean[]; tree: Root }
}

/**
 * The elements of a long block, read from its open end alone. What stood before are the same objects as the last time. Nothing where
 * the block has to be read as a whole.
 */
export function growingTree(source: string, end: OpenEnd, growth: Growth, reader: BlockReader): Root | undefined {
  const settled = settle(source, end, growth.settled, reader)
  growth.settled = settled
  if (!settled.tree) return undefined
  const part = reader.end(end.opening, source.slice(end.at))
  const around = openedIn(part.syntax, end.depth)
  const loose = around.map((node, depth) => isLoose(node) || settled.loose[depth])
  space(around, loose)
  const before = areAlike(loose, settled.loose) ? settled.tree : spacedTree(settled, loose, reader)
  return join(before, reader.elements(part), end.depth)
}

function settle(source: string, end: OpenEnd, last: Settled | undefined, reader: BlockReader): Settled {
  const known = last && areAlike(last.key, reader.key) && source.startsWith(last.source) ? last : undefined
  if (known?.end.at === end.at) return known
  // A tag may have closed since.
  if (known && !known.tree) return settle(source, end, undefined, reader)
  const own = { source: source.slice(0, end.at), end, key: reader.key }
  const part = reader.settled(known ? known.end.opening + source.slice(known.end.at, end.at) : own.source)
  const { syntax } = part
  if (!closesItsTags(syntax)) return { ...own, loose: [] }
  const opened = known ? openedIn(syntax, known.end.depth) : []
  // A list that turns out to be spaced changes all of its items.
  if (known && opened.some((node, depth) => isLoose(node) && !known.loose[depth])) return settle(source, end, undefined, reader)
  if (known) space(opened, known.loose)
  const around = lastIn(syntax, end.depth)
  const isSpaced = /\n[ \t>]*\n$/.test(own.source.slice(-200))
  const innermost = around.findLastIndex(({ type }) => type !== 'listItem')
  const loose = around.map((node, depth) => isLoose(node) || (isSpaced && depth === innermost && node.type === 'list'))
  if (known && around.some((node, depth) => node === opened[depth] && loose[depth] !== known.loose[depth]))
    return settle(source, end, undefined, reader)
  space(around, loose)
  const elements = reader.elements(part)
  const tree = known?.tree ? join(known.tree, elements, known.end.depth) : elements
  return { ...own, loose, ...(tree && { tree }) }
}

function spacedTree(settled: Settled, loose: boolean[], reader: BlockReader): Root {
  if (settled.spaced && areAlike(settled.spaced.loose, loose)) return settled.spaced.tree
  const part = reader.settled(settled.source)
  space(lastIn(part.syntax, settled.end.depth), loose)
  settled.spaced = { loose, tree: reader.elements(part) }
  return settled.spaced.tree
}

const areAlike = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length && one.every((value, index) => value === other[index])

/** The elements that an end's opening lines opened, from outside in. */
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

const TAG = /<(\/?)([a-z][a-z\d-]*)(?:"[^"]*"|'[^']*'|[^"'<>])*?(\/?)>/gi
const VOID = new Set(['br', 'hr', 'img', 'input', 'wbr'])

/** Whether the HTML of a part opens nothing that reaches beyond it. */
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

/** Puts the elements of an end where they belong: into the last of those that stand before it. */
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
  // Whether a fence is open is told from where its end stands.
  const whole = { ...joined, properties, ...(inner.data && { data: inner.data, position: inner.position }) }
  return { ...before, children: [...before.children.slice(0, last), whole, ...added.slice(first + 1)] as ElementContent[] }
}

const isGap = (node: Parent['children'][number] | undefined) => node?.type === 'text' && !node.value.trim()
const isCode = (node: Parent) => node.type === 'element' && node.tagName === 'code'

/** Leaves out what the opening lines held only to open the rest: the rule in an item, and the head of a table. */
function withoutStandIn(end: Parent): Parent['children'] {
  const tag = end.type === 'element' && { li: 'hr', table: 'thead' }[end.tagName]
  const at = end.children.findIndex(isElement)
  const first = end.children[at]
  return tag && first && isElement(first) && first.tagName === tag ? end.children.slice(at + 1) : end.children
}
