/** The panel's own animation of opening and closing reads these. */
const VARIABLES = { enter: '--look-enter', exit: '--look-exit' } as const

/**
 * Has a panel grow out of a place on screen, or shrink back into it. One that has no such place, or whose place lies outside of the
 * window, only fades.
 */
export function flyFrom(panel: HTMLElement, place: Element | null | undefined, phase: keyof typeof VARIABLES): void {
  const variable = VARIABLES[phase]
  panel.style.removeProperty(variable)
  if (!place?.isConnected) return
  const start = (place.querySelector('img, svg, canvas') ?? place).getBoundingClientRect()
  const end = panel.getBoundingClientRect()
  const isOutside = start.right <= 0 || start.bottom <= 0 || start.left >= innerWidth || start.top >= innerHeight
  if (!start.width || !end.width || isOutside) return
  const zoom = end.width / panel.offsetWidth
  const across = (start.left + start.width / 2 - end.left - end.width / 2) / zoom
  const down = (start.top + start.height / 2 - end.top - end.height / 2) / zoom
  const scale = Math.max(start.width / end.width, start.height / end.height)
  panel.style.setProperty(variable, `translate(${across}px, ${down}px) scale(${scale})`)
}
