/** Every element that was ever scrolled. Asking each element of a long document for its position would take far too long. */
const moved = new WeakSet<EventTarget>()
addEventListener('scroll', ({ target }) => target && moved.add(target), { capture: true, passive: true })

/** The element itself and those in it that aren't at their beginning. */
export const scrolledIn = (root: Element): Element[] =>
  [root, ...root.querySelectorAll('*')].filter((element) => moved.has(element) && (element.scrollLeft || element.scrollTop))

/** For an element that was scrolled by code and may be removed before its scroll event arrives. */
export const noteScrolled = (element: Element): void => void moved.add(element)
