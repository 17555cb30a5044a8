/** The window draws pages of the web over their places, not in them, so a place tells here what it knows of its page. */
type PlacedPage = {
  /** It is the tab itself, and not beside a chat or in a file's place. */
  isTab: boolean
  hasKeyboard: () => boolean
  takeKeyboard: () => void
}

const pages = new Map<Element, PlacedPage>()

export function registerPagePlace(place: Element, page: PlacedPage): () => void {
  pages.set(place, page)
  return () => void pages.delete(place)
}

/** The place of the page that has the keyboard. */
export const placeOfKeyboardPage = (): Element | undefined => Array.from(pages).find(([, { hasKeyboard }]) => hasKeyboard())?.[0]

/** The page whose place lies within an element. */
export const pageIn = (root: Element): PlacedPage | undefined => Array.from(pages).find(([place]) => root.contains(place))?.[1]
