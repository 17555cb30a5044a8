import { noteScrolled, scrolledIn } from '../../../../common/tabs/places/scrolled-elements.ts'

type Place = { left: number; top: number; width: number; height: number }
type Scrolled = { element: Element; left: number; top: number }
type LeftView = { place: Place; root: Element; scrolled: Scrolled[] }

/** Views that were removed in the current task of the event loop. */
const leftViews = new Set<LeftView>()
/** Editors that remove their content when they are destroyed. */
const LIVE = '.cm-editor, .ProseMirror'

/** Call this as a view is removed. The next view in its place may show it until it has something of its own. */
export function leaveView(root: Element, place = scrollPlaceOf(root)): void {
  // If a view around this one is being removed too, it already includes this one.
  if (Array.from(leftViews).some((view) => view.root.contains(root))) return
  const scrolled = scrolledIn(root).map((element) => ({ element, left: element.scrollLeft, top: element.scrollTop }))
  const view = { place, root, scrolled }
  leftViews.add(view)
  setTimeout(() => leftViews.delete(view))
}

/** Puts the view that has just been removed from the place of `root` into a layer over it, scrolled as it was. */
export function showLeftView(root: Element, layer: Element): Element | undefined {
  const place = scrollPlaceOf(root)
  const view = Array.from(leftViews).find((left) => isSamePlace(left.place, place))
  if (!view) return undefined
  leftViews.delete(view)
  const scrolled = stilled(view)
  layer.replaceChildren(view.root)
  for (const { element, left, top } of scrolled) {
    noteScrolled(element)
    element.scrollLeft = left
    element.scrollTop = top
  }
  return view.root
}

/** Replaces each editor in the view with a static copy. */
function stilled({ root, scrolled }: LeftView): Scrolled[] {
  let now = scrolled
  for (const editor of root.querySelectorAll(LIVE)) {
    const copy = editor.cloneNode(true) as Element
    const [own, copied] = [editor, copy].map((element) => [element, ...element.querySelectorAll('*')])
    now = now.map((one) => (editor.contains(one.element) ? { ...one, element: copied[own.indexOf(one.element)] } : one))
    editor.replaceWith(copy)
  }
  return now
}

export function scrollPlaceOf(element: Element): Place {
  const { height, left, top, width } = element.getBoundingClientRect()
  return { height, left, top, width }
}

const isSamePlace = (one: Place, other: Place): boolean =>
  (['left', 'top', 'width', 'height'] as const).every((side) => Math.abs(one[side] - other[side]) < 1)
