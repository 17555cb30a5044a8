/** The room between a table and a control beside it. */
export const CONTROL_GAP = 4

/** Where the visible end of a table lies in its frame's own parent, and how much room is empty beside it. */
export function trailing(frame: HTMLElement): { edge: number; room: number } {
  const isScrollable = frame.scrollWidth > frame.clientWidth + 1
  const table = frame.querySelector('table')
  const end = table ? table.offsetLeft - frame.offsetLeft + table.offsetWidth : frame.clientWidth
  const visible = isScrollable ? frame.clientWidth : Math.min(frame.clientWidth, end)
  return { edge: frame.offsetLeft + visible, room: frame.clientWidth - visible }
}

/** Puts the controls in a box beside the table, or over its end where there is no room beside it. */
export function placeBeside(box: HTMLElement, frame: HTMLElement): void {
  const { edge, room } = trailing(frame)
  const width = box.querySelector<HTMLElement>('.markdown-table-control')?.offsetWidth ?? 0
  const isOutside = width > 0 && room >= width + CONTROL_GAP
  box.toggleAttribute('data-outside', isOutside)
  box.style.left = `${isOutside ? edge : edge - 4}px`
}

/** Marks the ends towards which there is more to scroll, on the next frame and whenever something moves. Answers how to stop. */
export function watchScrollEdges(frame: HTMLElement, whenMeasured: () => void): () => void {
  let wake = 0
  const measure = () => {
    wake ||= requestAnimationFrame(() => {
      wake = 0
      const behind = frame.scrollWidth - frame.clientWidth - frame.scrollLeft
      const isScrolled = frame.scrollLeft > 1
      frame.toggleAttribute('data-scroll-start', isScrolled)
      frame.toggleAttribute('data-scroll-end', behind > 1)
      whenMeasured()
    })
  }
  const observer = new ResizeObserver(measure)
  for (const element of [frame, frame.querySelector('table'), frame.closest('[data-transcript]')]) if (element) observer.observe(element)
  frame.addEventListener('scroll', measure, { passive: true })
  return () => {
    cancelAnimationFrame(wake)
    observer.disconnect()
    frame.removeEventListener('scroll', measure)
  }
}
