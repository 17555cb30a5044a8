const HEADINGS = 'h1, h2, h3, h4, h5, h6'

/** Names a place in a text document by the heading above it. */
export function locateUnderHeading({ commonAncestorContainer, startContainer }: Range): string {
  const at = startContainer instanceof Element ? startContainer : startContainer.parentElement
  const root = at?.closest('[data-find-surface]') ?? commonAncestorContainer.ownerDocument ?? document
  const above = Array.from(root.querySelectorAll<HTMLElement>(HEADINGS)).findLast(
    (heading) => heading.contains(startContainer) || heading.compareDocumentPosition(startContainer) & Node.DOCUMENT_POSITION_FOLLOWING,
  )
  const name = above?.textContent.trim().replace(/\s+/g, ' ')
  return name ? `${name} · selected text` : 'selected text'
}
