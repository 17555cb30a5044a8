import type { Element, ElementContent, Root } from 'hast'
import type { Code, Heading, Nodes as MdastNode, Paragraph, Root as MdastRoot } from 'mdast'
import rehypeSanitize from 'rehype-sanitize'
import remarkFrontmatter from 'remark-frontmatter'
import remarkParse from 'remark-parse'
import remarkRehype, { defaultHandlers, type Options as RehypeOptions } from 'remark-rehype'
import { unified } from 'unified'
import { boundMarkup, readBounded, withPlainMarks } from '@tesselwick/shared/bounded-markup.ts'
import { MARKDOWN_SYNTAX } from '@tesselwick/shared/markdown/syntax.ts'
import type { MarkdownBlock } from '../streaming/document.ts'
import { withoutHalfWritten } from '../streaming/half-written.ts'
import { remarkFrontMatterPanel } from './front-matter-panel.ts'
import { bracketPathLinkDestinations } from './path-destinations.ts'
import { growingTree, type BlockPart, type BlockReader } from './growing-tree.ts'
import { withLineBreaks } from './line-breaks.ts'
import { numbersIn } from './list-numbers.ts'
import { plainFormulas } from './plain-formulas.ts'
import { knownLabels, type NoteCalls, type Notes, type References } from './references.ts'
import { sanitizeSchema } from './sanitize-schema.ts'
import type { LoadedStages } from './stages.ts'
import { textOfNode } from './text-of.ts'
import { markdownUrlTransform } from './url-policy.ts'
import { eachElement } from './each-element.ts'

type BlockOptions = { isArriving?: boolean; /** Whether a line break in a paragraph's source is one in the text. */ keepsLines?: boolean }

/** The safe element tree of a block. For a long block that is growing, unchanged elements stay the same objects. */
export function blockTree(block: MarkdownBlock, stages: LoadedStages, { isArriving = false, keepsLines = false }: BlockOptions = {}): Root {
  const { end, growth, references, words = [] } = block
  const source = withoutLongTail(block.source)
  const code = isArriving || source.length > 2000 ? fencedBlock(source) : undefined
  if (code) return isArriving ? withArrivingFences(code, source) : code
  const reader = readerOf(references, stages, { isArriving, keepsLines })
  // The numbers of footnotes depend on all of the text before them, so such a block is parsed as a whole.
  const grown = end && growth && !references?.notes ? growingTree(source, end, growth, reader) : undefined
  const tree = grown ?? reader.elements(reader.end('', withPlainMarks(source, words)))
  const [first] = tree.children
  if (block.goesOn && first?.type === 'element') first.properties.className = ['goes-on']
  return tree
}

/** Removes empty lines at the end, because thousands of them take long to parse. */
function withoutLongTail(source: string): string {
  const end = source.trimEnd().length
  return source.length - end > 200 ? source.slice(0, end + 1) : source
}

function readerOf(
  references: References | undefined,
  stages: LoadedStages,
  { isArriving, keepsLines }: Required<BlockOptions>,
): BlockReader {
  const { links = [], notes } = references ?? {}
  const known = { links: links.map(({ identifier }) => identifier), notes: notes?.known ?? [] }
  const parser = parserWith(stages.math)
  const read = (source: string) => readBounded(source, (text) => (references ? parser().use(knownLabels, known) : parser).parse(text))
  const settled = (source: string): BlockPart => ({ syntax: withoutNotes(read(bracketPathLinkDestinations(source))) })
  return {
    key: [references?.key, stages.html, stages.math, keepsLines],
    settled,
    end(opening, written) {
      if (!isArriving) return settled(opening + written)
      const bounded = boundMarkup(withoutHalfWritten(written))
      const source = bracketPathLinkDestinations(opening + (stages.arriving?.mended(bounded) ?? bounded))
      return { syntax: withoutNotes(read(source)), arriving: source }
    },
    elements({ arriving, syntax }) {
      const tree = elementTree({ ...syntax, children: [...syntax.children, ...links] }, stages, { calls: notes?.before, keepsLines })
      return arriving === undefined ? tree : withArrivingFences(tree, arriving)
    },
  }
}

function withArrivingFences(tree: Root, source: string): Root {
  eachElement(tree, (element) => {
    if (element.tagName === 'pre') element.data = { ...element.data, arriving: source }
  })
  return tree
}

/** Cached, because creating a parser takes longer than parsing a short block. */
const parsers = new Map<LoadedStages['math'], ReturnType<typeof makeParser>>()
const makeParser = (math: LoadedStages['math']) =>
  unified()
    .use(remarkParse)
    .use(MARKDOWN_SYNTAX)
    .use(plainFormulas)
    .use(remarkFrontmatter)
    .use(math?.syntax ?? [])
    .freeze()

function parserWith(math: LoadedStages['math']) {
  const parser = parsers.get(math) ?? makeParser(math)
  parsers.set(math, parser)
  return parser
}

/** The footnotes of a text, numbered in the order of their references. */
export function notesTree({ calls, definitions, links }: Notes, stages: LoadedStages, keepsLines = false): Root {
  return elementTree({ type: 'root', children: [...definitions, ...links] }, stages, { calls, keepsLines })
}

type ElementOptions = { calls?: NoteCalls | undefined; keepsLines: boolean }

function elementTree(tree: MdastRoot, stages: LoadedStages, options: ElementOptions): Root {
  return unified()
    .use(remarkFrontMatterPanel)
    .use(remarkRehype, { allowDangerousHtml: true, clobberPrefix: '', handlers: handlersFor(options) })
    .use(() => boundDepth)
    .use(stages.html?.tree ?? [])
    .use(() => keepAllowedAddresses)
    .use(rehypeSanitize, sanitizeSchema)
    .use(() => markLongCells)
    .use(() => (stages.html ? numberMixedLists : undefined))
    .use(stages.math?.tree ?? [])
    .runSync(tree) as unknown as Root
}

type Handlers = NonNullable<RehypeOptions['handlers']>
type State = Parameters<typeof defaultHandlers.root>[0]

function handlersFor({ calls, keepsLines }: ElementOptions): Handlers {
  return {
    code(state: State, node: Code) {
      const pre = defaultHandlers.code(state, node)
      const code = pre.children[0]
      // The text after the language may contain the file's name.
      if (node.meta && code?.type === 'element') code.properties.dataMeta = node.meta
      return pre
    },
    ...(keepsLines && {
      heading: (state: State, node: Heading) => defaultHandlers.heading(state, withLineBreaks(node)),
      paragraph: (state: State, node: Paragraph) => defaultHandlers.paragraph(state, withLineBreaks(node)),
    }),
    ...(calls && {
      root(state: State, node: MdastRoot) {
        for (const [id, count] of calls) {
          state.footnoteOrder.push(id.toUpperCase())
          state.footnoteCounts.set(id.toUpperCase(), count)
        }
        return defaultHandlers.root(state, node) as Element
      },
    }),
  } satisfies Record<string, unknown> as Handlers
}

function withoutNotes<Node extends MdastNode>(node: Node): Node {
  if (!('children' in node)) return node
  const children = (node.children as MdastNode[]).filter(({ type }) => type !== 'footnoteDefinition').map(withoutNotes)
  return { ...node, children }
}

const FENCED = /^( {0,3})(`{3,}(?!`)|~{3,}(?!~))([^\n]*)\n/

/** Handles a block that is just a fence without the parser, which would parse long code again with every new line. */
function fencedBlock(source: string): Root | undefined {
  const [opening, indent, marker, info] = FENCED.exec(source) ?? []
  if (opening === undefined || /[\\&`]/.test(info)) return undefined
  const body = source.slice(opening.length)
  const closing = new RegExp(`(?:^|\\n) {0,3}${marker[0]}{${marker.length},}[ \\t]*(?=\\n|$)`).exec(body)
  if (closing && body.slice(closing.index + closing[0].length).trim()) return undefined
  const code = closing ? body.slice(0, closing.index) : body.replace(/\n+$/, '')
  const lines = indent ? code.replace(new RegExp(`^ {1,${indent.length}}`, 'gm'), '') : code
  const [language, meta] = /^\s*(\S*)\s*(.*?)\s*$/.exec(info)!.slice(1)
  const place = { start: { line: 1, column: 1, offset: 0 }, end: { line: 1, column: 1, offset: source.trimEnd().length } }
  const inner: Element = {
    type: 'element',
    tagName: 'code',
    properties: { ...(language && { className: [`language-${language}`] }), ...(meta && { dataMeta: meta }) },
    children: [{ type: 'text', value: lines && `${lines}\n` }],
  }
  return { type: 'root', children: [{ type: 'element', tagName: 'pre', properties: {}, children: [inner], position: place }] }
}

function keepAllowedAddresses(tree: Root): void {
  eachElement(tree, (element) => {
    for (const attribute of ['href', 'src']) {
      const url = element.properties[attribute]
      if (typeof url === 'string') element.properties[attribute] = markdownUrlTransform(url, attribute, element)
    }
  })
}

/** Longer cells probably contain a sentence, and need a minimum width. */
const LONG_CELL = 24

function markLongCells(tree: Root): void {
  eachElement(tree, (cell) => {
    if ((cell.tagName === 'td' || cell.tagName === 'th') && textOfNode(cell).length > LONG_CELL) cell.properties.dataLong = ''
  })
}

/** In a text's own HTML, only some items may have a number. Those after them go on from it, which the style sheet can't tell. */
function numberMixedLists(tree: Root): void {
  eachElement(tree, (list) => {
    if (list.tagName !== 'ol') return
    const items = list.children.filter((child) => child.type === 'element')
    const own = items.filter(({ properties }) => properties.value !== undefined).length
    if (own && own < items.length) for (const [at, number] of numbersIn(list).entries()) items[at].properties.value = String(number)
  })
}

/** The maximum depth of nested elements. Browsers lay out nested elements recursively, and fail with thousands of them. */
const MAX_DEPTH = 100
/** Elements that a text's own HTML may have open at once. */
const MAX_OPEN_TAGS = 40

/** Limits the depth of a tree, so that every later step can handle it. Anything deeper becomes plain text. */
function boundDepth(tree: Root): void {
  const waiting: { node: Root | Element; depth: number }[] = [{ node: tree, depth: 0 }]
  const openTags: OpenTags = { kept: [], left: new Map() }
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { depth, node } = next
    for (const child of node.children) if (child.type === 'raw') child.value = boundTags(child.value, openTags)
    if (depth < MAX_DEPTH) {
      for (const child of node.children.toReversed()) if (child.type === 'element') waiting.push({ node: child, depth: depth + 1 })
    } else
      node.children = (node.children as ElementContent[]).map((child) =>
        child.type === 'element' ? { type: 'text', value: textOfNode(child) } : child,
      )
  }
}

type OpenTags = { kept: string[]; left: Map<string, number> }
const TAG = /<(\/?)([a-z][a-z\d-]*)(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi
/** Elements without content, and those that end where the next one of their kind starts. */
const NEVER_DEEP = new Set(
  'area br col dd dt embed hr img input li link meta option p param source tbody td tfoot th thead tr track wbr'.split(' '),
)

/** Removes tags that would open too many elements, along with their closing tags. */
function boundTags(html: string, { kept, left }: OpenTags): string {
  return html.replace(TAG, (tag, slash: string, written: string) => {
    const name = written.toLowerCase()
    if (NEVER_DEEP.has(name)) return tag
    const isLeft = left.get(name) ?? 0
    if (!slash && kept.length < MAX_OPEN_TAGS) kept.push(name)
    else if (!slash || isLeft) {
      left.set(name, isLeft + (slash ? -1 : 1))
      return ''
    } else if (kept.includes(name)) kept.splice(kept.lastIndexOf(name), 1)
    return tag
  })
}
