import { parse, type DefaultTreeAdapterTypes } from 'parse5'

const HTML = 'http://www.w3.org/1999/xhtml'
/** No page has this many tags before its title. Reading them all would block the app. */
const MAX_TAGS = 10_000
const MAX_CHARACTERS = 1024 * 1024
/** Drawings and scripts can contain some before the page's own title. */
const MAX_ENDS = 5
const TITLE_END = /<\/title\s*>/gi

/** The title that a page gives itself; undefined if it has none. Doesn't read the rest of the page. */
export function pageTitle(html: string): string | undefined {
  for (const { index } of html.slice(0, MAX_CHARACTERS).matchAll(TITLE_END).take(MAX_ENDS)) {
    const top = html.slice(0, index)
    const title = top.split('<', MAX_TAGS).length < MAX_TAGS ? titleIn(parse(top)) : undefined
    if (title) return wordsOf(title) || undefined
  }
  return undefined
}

const wordsOf = ({ childNodes }: DefaultTreeAdapterTypes.Element): string => {
  const text = childNodes.map((node) => ('value' in node ? node.value : '')).join('')
  return text.replace(/\s+/g, ' ').trim()
}

/** The first title that isn't part of a drawing. Those name only the drawing. */
function titleIn(page: DefaultTreeAdapterTypes.Document): DefaultTreeAdapterTypes.Element | undefined {
  const waiting: DefaultTreeAdapterTypes.Node[] = [page]
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if ('tagName' in node && node.tagName === 'title' && node.namespaceURI === HTML) return node
    if ('childNodes' in node) waiting.push(...node.childNodes.toReversed())
  }
  return undefined
}
