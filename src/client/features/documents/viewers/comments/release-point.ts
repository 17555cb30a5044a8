import type { CommentReference } from '../../../../common/comments/comment-reference.ts'

const ABOVE_PX = 4

/** Remembers where over a viewer the pointer was last released, to place what floats beside a selection that the page can't see. */
export function releasePoint(viewer: HTMLElement): { reference: () => CommentReference | undefined; stop: () => void } {
  let last: CommentReference | undefined
  const note = ({ clientX, clientY }: PointerEvent) => {
    const under = document.elementFromPoint(clientX, clientY)
    const contextElement = under && viewer.contains(under) ? under : viewer
    const box = contextElement.getBoundingClientRect()
    const [x, y] = [clientX - box.left, clientY - box.top - ABOVE_PX]
    last = {
      contextElement,
      getBoundingClientRect() {
        const { left, top } = contextElement.getBoundingClientRect()
        return new DOMRect(left + x, top + y, 0, 0)
      },
    }
  }
  // Capture the event, to run before the listener that ends the selection.
  window.addEventListener('pointerup', note, { capture: true })
  return { reference: () => last, stop: () => window.removeEventListener('pointerup', note, { capture: true }) }
}
