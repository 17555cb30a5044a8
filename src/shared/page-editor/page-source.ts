import { defaultTreeAdapter, parse, type DefaultTreeAdapterTypes, type Token } from 'parse5'

export type PageNode = DefaultTreeAdapterTypes.ChildNode
export type PageElement = DefaultTreeAdapterTypes.Element
export type PageTextNode = DefaultTreeAdapterTypes.TextNode

/** An element that is written in the file itself. */
export type PageEntry = {
  /** Its place among them. A change of words alone leaves every element its id. */
  id: number
  /** Where it stands in the source. */
  loc: Token.ElementLocation & { startTag: Token.Location }
  node: PageElement
  tag: string
}
export type PageIndex = { document: DefaultTreeAdapterTypes.Document; entries: PageEntry[] }

/** Names an element of a page that is open for editing by its id. */
export const STAMP = 'data-editor-id'

/**
 * The elements of a page's source in their order, without those that the parser implies or makes to mend others. What a `template`
 * holds is left out too: on screen there are only a script's copies of it.
 */
export function indexPageSource(source: string): PageIndex {
  const document = parse(source, { sourceCodeLocationInfo: true })
  const entries: PageEntry[] = []
  // A misnested element and the copy that mends it share one start tag.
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

/** The same page, each element of the file with its id. */
export function stampPageSource(source: string): string {
  let [stamped, at] = ['', 0]
  const places = indexPageSource(source).entries.map(({ id, loc, tag }) => ({ id, to: loc.startTag.startOffset + 1 + tag.length }))
  // Elements that the parser moved stand elsewhere than their tags.
  for (const { id, to } of places.sort((one, other) => one.to - other.to)) {
    stamped += `${source.slice(at, to)} ${STAMP}="${id}"`
    at = to
  }
  return stamped + source.slice(at)
}
