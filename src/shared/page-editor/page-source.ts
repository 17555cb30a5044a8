import { defaultTreeAdapter, parse, type DefaultTreeAdapterTypes, type Token } from 'parse5'

export type PageNode = DefaultTreeAdapterTypes.ChildNode
export type PageElement = DefaultTreeAdapterTypes.Element
export type PageTextNode = DefaultTreeAdapterTypes.TextNode

/** An element that the file itself contains. */
export type PageEntry = {
  /** The element's index in the file. If only text changes, all elements keep their ids. */
  id: number
  /** The element's position in the source. */
  loc: Token.ElementLocation & { startTag: Token.Location }
  node: PageElement
  tag: string
}
export type PageIndex = { document: DefaultTreeAdapterTypes.Document; entries: PageEntry[] }

/** The attribute that holds an element's id while the page is open for editing. */
export const STAMP = 'data-editor-id'

/**
 * Lists the elements in a page's source, in order. Leaves out elements that the parser adds, and the content of `template` elements, of
 * which the page only shows copies made by scripts.
 */
export function indexPageSource(source: string): PageIndex {
  const document = parse(source, { sourceCodeLocationInfo: true })
  const entries: PageEntry[] = []
  // For misnested markup, the parser makes a copy of an element, which has the same start tag.
  const seen = new Set<number>()
  const waiting: PageNode[] = document.childNodes.toReversed()
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (!defaultTreeAdapter.isElementNode(node)) continue
    const { sourceCodeLocation: loc, tagName: tag } = node
    const startTag = loc?.startTag
    if (loc && startTag && !seen.has(startTag.startOffset) && isTagAt(source, startTag.startOffset, tag)) {
      seen.add(startTag.startOffset)
      entries.push({ id: entries.length, loc: { ...loc, startTag }, node, tag })
    }
    for (let at = node.childNodes.length - 1; at >= 0; at--) waiting.push(node.childNodes[at])
  }
  return { document, entries }
}

const isTagAt = (source: string, at: number, tag: string) =>
  source[at] === '<' && source.slice(at + 1, at + 1 + tag.length).toLowerCase() === tag.toLowerCase()

/** Returns the page with an id on each element of the file. */
export function stampPageSource(source: string): string {
  let [stamped, at] = ['', 0]
  const places = indexPageSource(source).entries.map(({ id, loc, tag }) => ({ id, to: loc.startTag.startOffset + 1 + tag.length }))
  // The parser may have moved elements, so sort them by the positions of their tags.
  for (const { id, to } of places.sort((one, other) => one.to - other.to)) {
    stamped += `${source.slice(at, to)} ${STAMP}="${id}"`
    at = to
  }
  return stamped + source.slice(at)
}
