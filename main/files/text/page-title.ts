import { parse, type DefaultTreeAdapterTypes } from 'parse5'

const HTML = 'http://www.w3.org/1999/xhtml'

/** The title that a page gives itself, from the text of its top; nothing when it names none. */
export function pageTitle(html: string): string | undefined {
  const title = titleIn(parse(html))
  const text = title?.childNodes.map((node) => ('value' in node ? node.value : '')).join('')
  return text?.replace(/\s+/g, ' ').trim() || undefined
}

/** Drawings in a page have titles too, which name only them. */
function titleIn({ childNodes }: DefaultTreeAdapterTypes.ParentNode): DefaultTreeAdapterTypes.Element | undefined {
  for (const node of childNodes) {
    if (!('tagName' in node)) continue
    const found = node.tagName === 'title' && node.namespaceURI === HTML ? node : titleIn(node)
    if (found) return found
  }
  return undefined
}
