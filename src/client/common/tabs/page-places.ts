/** The window draws web pages over their places, not inside them. So each place registers here what it knows about its page. */
type PlacedPage = {
  /** The page fills a strip tab, rather than a place beside a chat or in a file's tab. */
  isTab: boolean
  hasKeyboard: () => boolean
  print: () => void
  reload: () => void
  takeKeyboard: () => void
}

const pages = new Map<Element, PlacedPage>()

export function registerPagePlace(place: Element, page: PlacedPage): () => void {
  pages.set(place, page)
  return () => void pages.delete(place)
}

/** The place of the page that has the focus. */
export const placeOfKeyboardPage = (): Element | undefined => Array.from(pages).find(([, { hasKeyboard }]) => hasKeyboard())?.[0]

/** The page whose place is inside an element. */
export const pagePlacedIn = (root: Element): PlacedPage | undefined => Array.from(pages).find(([place]) => root.contains(place))?.[1]
