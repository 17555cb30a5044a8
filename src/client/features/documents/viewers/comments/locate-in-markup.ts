/** How the document viewers mark each page or slide in their markup. `first` is the number that they give to the first one. */
const WRAPPERS = [
  { attribute: 'data-page-number', first: 1, name: 'page' },
  { attribute: 'data-rpv-slide-index', first: 0, name: 'slide' },
  { attribute: 'data-pdf-page-index', first: 0, name: 'page' },
] as const

/** Names a place in words: "page 3", "slides 1-2". */
export function pagesLabel(name: 'page' | 'slide', one: number, other = one): string {
  return one === other ? `${name} ${one}` : `${name}s ${Math.min(one, other)}-${Math.max(one, other)}`
}

/** The first page or slide number in a label. */
export const firstPageOf = (label: string): number | undefined => {
  const found = /^(?:page|slide)s? (\d+)/.exec(label)?.[1]
  return found === undefined ? undefined : Number(found)
}

/** Names the pages or slides that a range is on, or returns undefined if it is outside them. */
export function locateInMarkup({ endContainer, startContainer }: Pick<Range, 'endContainer' | 'startContainer'>): string | undefined {
  for (const { attribute, first, name } of WRAPPERS) {
    const numberOf = (node: Node) => {
      const element = node instanceof Element ? node : node.parentElement
      const value = element?.closest(`[${attribute}]`)?.getAttribute(attribute)
      return value ? Number(value) - first + 1 : undefined
    }
    const start = numberOf(startContainer)
    if (start !== undefined) return pagesLabel(name, start, numberOf(endContainer))
  }
  return undefined
}

/** The page or slide that fills most of the screen, for a question without a selection. */
export function pageInView(content: Element): { element: Element; location: string } | undefined {
  const pages = WRAPPERS.flatMap(({ attribute, first, name }) =>
    Array.from(content.querySelectorAll(`[${attribute}]`), (element) => {
      const { height, width, x, y } = element.getBoundingClientRect()
      const shown =
        Math.max(0, Math.min(innerHeight, y + height) - Math.max(0, y)) * Math.max(0, Math.min(innerWidth, x + width) - Math.max(0, x))
      return { element, location: pagesLabel(name, Number(element.getAttribute(attribute)) - first + 1), shown }
    }),
  )
  return pages.filter(({ shown }) => shown > 0).toSorted((one, other) => other.shown - one.shown)[0]
}

/** The number in the markup of the page or slide that a label names. */
export function pageNumberIn(label: string, attribute: string): number | undefined {
  const page = firstPageOf(label)
  const { first = 1 } = WRAPPERS.find((wrapper) => wrapper.attribute === attribute) ?? {}
  return page === undefined ? undefined : page + first - 1
}
