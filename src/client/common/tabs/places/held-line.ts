/** A line of text on screen. */
export type Line = {
  node: Node
  offset: number
  /** From the upper edge of the scroll container, in pixels on screen. */
  top: number
}

type HeldLine = {
  /** Brings an element to this distance from the upper edge, in layout pixels, and keeps it there until the person scrolls. */
  keep: (element: Element, top: number) => void
}

const heldLines = new WeakMap<Element, HeldLine>()
export const heldLineOf = (scroller: Element): HeldLine | undefined => heldLines.get(scroller)

/** What the person does in a text may scroll it. */
export const ACTS = ['keydown', 'pointerdown', 'touchmove', 'wheel']
/** How far below the upper edge to look for the first line. There may be a picture's edge or a gap between two blocks. */
const FIRST_LINE_PX = [4, 28, 72]
const BLOCKS = 'p, li, pre, td, th, h1, h2, h3, h4, h5, h6, div'

/**
 * Keeps the line at the caret where it is on screen, or else the first visible one, while the window's zoom or the width of the text changes.
 * The browser does this only for what gets taller above the view. Returns a function that ends it.
 *
 * An editor that draws only the lines in view gives `follow`: it remembers a line by itself, and returns what brings it back to a distance from
 * the upper edge.
 */
export function holdLine(scroller: HTMLElement, follow?: (line: Line) => ((top: number) => void) | undefined): () => void {
  const left = new AbortController()
  let line: Line | undefined
  let bring: ((top: number) => void) | undefined
  let size = ''
  let block: { element: HTMLElement; width: number } | undefined
  let scrolledTo = 0
  /** From such a change on, until the person does something: what comes into view by it gets its real height only then. */
  let isHolding = false

  const measure = () => {
    const element = line && blockOf(line.node)
    block = element ? { element, width: element.offsetWidth } : undefined
    size = sizeOf(scroller)
    scrolledTo = scroller.scrollTop
  }
  const isResized = () => size !== sizeOf(scroller) || (block?.element.isConnected && block.element.offsetWidth !== block.width)
  const note = () => {
    line = lineIn(scroller, line)
    bring = line && follow?.(line)
    if (follow && !bring) line = undefined
    measure()
  }
  const release = () => {
    isHolding = false
    scroller.style.overflowAnchor = ''
  }
  const isScrolledByOthers = (event?: Event) => {
    const { clientHeight, scrollHeight, scrollTop } = scroller
    if (follow) {
      // Such an editor scrolls by itself as it measures its lines, which leaves them where they are.
      const box = event && line && boxAt(line)
      return event !== undefined && !(box && line && Math.abs(box.top - scroller.getBoundingClientRect().top - line.top) <= 2)
    }
    // A text that gets shorter only moves back to its end.
    return scrollTop > scrolledTo + 1 || (scrollTop < scrolledTo - 1 && scrollTop < scrollHeight - clientHeight - 1)
  }
  const hold = () => {
    isHolding = true
    if (line && bring) {
      bring(line.top)
      return measure()
    }
    // The browser would go by another line.
    scroller.style.overflowAnchor = 'none'
    const top = (line && movedBy(scroller, line)) ?? 0
    if (Math.abs(top) * zoomOf(scroller) >= 1) scroller.scrollBy({ behavior: 'instant', top })
    measure()
  }
  const look = (event?: Event) => {
    // A hidden text has no lines.
    if (!scroller.clientHeight) return
    if (isHolding && isScrolledByOthers(event)) release()
    if (isHolding || (line && isResized())) hold()
    else note()
  }

  const sizes = new ResizeObserver(() => look())
  const contents = new MutationObserver(() => watch())
  const watch = () => {
    sizes.disconnect()
    contents.disconnect()
    sizes.observe(scroller)
    const watchIn = (parent: Element) => {
      contents.observe(parent, { childList: true })
      for (const child of parent.children) {
        if (getComputedStyle(child).display === 'contents') watchIn(child)
        else sizes.observe(child)
      }
    }
    watchIn(scroller)
  }
  watch()
  const { signal } = left
  scroller.addEventListener('scroll', look, { passive: true, signal })
  for (const type of ACTS) scroller.addEventListener(type, release, { capture: true, passive: true, signal })
  let frame = 0
  const onSelection = () => {
    if (!isHolding && scroller.contains(getSelection()?.focusNode ?? null)) frame ||= requestAnimationFrame(() => ((frame = 0), look()))
  }
  document.addEventListener('selectionchange', onSelection, { signal })

  heldLines.set(scroller, {
    keep(element, top) {
      const first = { node: element, offset: 0 }
      const indent = (boxAt(first)?.top ?? 0) - element.getBoundingClientRect().top
      line = { ...first, top: top * zoomOf(scroller) + indent }
      hold()
    },
  })
  return () => {
    left.abort()
    cancelAnimationFrame(frame)
    sizes.disconnect()
    contents.disconnect()
    heldLines.delete(scroller)
  }
}

/** How far a line has moved down since, in layout pixels. A line that would no longer be in view may move up. */
export function movedBy(scroller: Element, line: Line): number | undefined {
  const box = boxAt(line)
  if (!box) return undefined
  const last = scroller.clientHeight * zoomOf(scroller) - box.height
  return (box.top - scroller.getBoundingClientRect().top - Math.min(line.top, Math.max(0, last))) / zoomOf(scroller)
}

const sizeOf = ({ clientHeight, clientWidth, currentCSSZoom }: Element) => [clientWidth, clientHeight, currentCSSZoom].join(' ')

const zoomOf = (element: Element) => element.currentCSSZoom ?? 1

const blockOf = (node: Node) => (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>(BLOCKS)

/** The line to hold: the one at the caret, or else the first visible one. `before` is the last one, for when something covers the text. */
export function lineIn(scroller: HTMLElement, before?: Line): Line | undefined {
  const { bottom, left, top, width } = scroller.getBoundingClientRect()
  const lineAt = (node: Node | null | undefined, offset = 0): Line | undefined => {
    if (!node || node === scroller || !scroller.contains(node)) return undefined
    const box = boxAt({ node, offset })
    return box && box.bottom > top && box.top < bottom ? { node, offset, top: box.top - top } : undefined
  }
  const { focusNode, focusOffset } = getSelection() ?? {}
  const atCaret = lineAt(focusNode, focusOffset)
  // What is read from its beginning stays there.
  if (atCaret || !scroller.scrollTop) return atCaret
  for (const below of FIRST_LINE_PX) {
    const first = document.caretPositionFromPoint(left + width / 2, top + below * zoomOf(scroller))
    const found = lineAt(first?.offsetNode, first?.offset)
    if (found) return found
  }
  return lineAt(before?.node, before?.offset)
}

/** The bounds of the letter at a place in a text, or of the element there, such as a picture. */
function boxAt({ node, offset }: Pick<Line, 'node' | 'offset'>): DOMRect | undefined {
  if (!(node instanceof Text)) {
    const element = node.childNodes[offset] ?? node
    return element instanceof Element
      ? element.getClientRects()[0]
      : element instanceof Text
        ? boxAt({ node: element, offset: 0 })
        : undefined
  }
  const range = document.createRange()
  const end = Math.min(offset + 1, node.length)
  range.setStart(node, Math.max(0, end - 1))
  range.setEnd(node, end)
  return range.getClientRects()[0]
}
