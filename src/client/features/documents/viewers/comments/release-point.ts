import type { CommentReference } from '../../../../common/comments/comment-reference.ts'
import { scrollingAncestorOf } from '../../../../kit/hooks/use-near-viewport.ts'

const ABOVE_PX = 4

/** Remembers where over a viewer the pointer was last released, to place what floats beside a selection that the page can't see. */
export function releasePoint(viewer: HTMLElement): { reference: () => CommentReference | undefined; stop: () => void } {
  let last: CommentReference | undefined
  const note = ({ clientX, clientY }: PointerEvent) => {
    const under = document.elementFromPoint(clientX, clientY)
    const contextElement = under && viewer.contains(under) ? contentAround(under, viewer) : viewer
    const box = contextElement.getBoundingClientRect()
    const [x, y] = [(clientX - box.left) / box.width, (clientY - box.top - ABOVE_PX) / box.height]
    last = {
      contextElement,
      getBoundingClientRect() {
        const { height, left, top, width } = contextElement.getBoundingClientRect()
        return new DOMRect(left + x * width, top + y * height, 0, 0)
      },
    }
  }
  // Capture the event, to run before the listener that ends the selection.
  window.addEventListener('pointerup', note, { capture: true })
  return { reference: () => last, stop: () => window.removeEventListener('pointerup', note, { capture: true }) }
}

/** All that scrolls together with an element, or in it. A page by itself is removed while it is out of view. */
function contentAround(element: Element, viewer: HTMLElement): Element {
  let content = element.firstElementChild ?? element
  const scroller = scrollingAncestorOf(content)
  if (!scroller || !viewer.contains(scroller)) return viewer
  while (content.parentElement && content.parentElement !== scroller) content = content.parentElement
  return content
}
