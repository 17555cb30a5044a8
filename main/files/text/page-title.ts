import { parse, type DefaultTreeAdapterTypes } from 'parse5'

const HTML = 'http://www.w3.org/1999/xhtml'
/** More than any page has before its title. To read them all would hold up the app. */
const MAX_TAGS = 10_000

/** The title that a page gives itself, from the text of its top; nothing when it names none. */
export function pageTitle(html: string): string | undefined {
  const isFit = html.split('<', MAX_TAGS).length < MAX_TAGS
  const title = isFit ? titleIn(parse(html)) : undefined
  const text = title?.childNodes.map((node) => ('value' in node ? node.value : '')).join('')
  return text?.replace(/\s+/g, ' ').trim() || undefined
}

/** The first in the page. Drawings have titles too, which name only them. */
function titleIn(page: DefaultTreeAdapterTypes.Document): DefaultTreeAdapterTypes.Element | undefined {
  const waiting: DefaultTreeAdapterTypes.Node[] = [page]
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if ('tagName' in node && node.tagName === 'title' && node.namespaceURI === HTML) return node
    if ('childNodes' in node) waiting.push(...node.childNodes.toReversed())
  }
  return undefined
}
