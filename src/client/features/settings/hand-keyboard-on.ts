/** A `ref` for the rows of a list. If the focused row is removed, the focus moves to its neighbour. */
export function handKeyboardOn(row: HTMLElement | null): (() => void) | undefined {
  if (!row) return undefined
  return () => {
    // The row's own menu may have removed it, and is still fading out.
    if (!row.contains(document.activeElement) && !document.activeElement?.closest('[role=menu][data-closed]')) return
    const neighbour = row.nextElementSibling ?? row.previousElementSibling
    const inNeighbour = Array.from(neighbour?.querySelectorAll('button') ?? []).at(-1)
    const next = inNeighbour ?? row.closest('[data-slot=settings-page]')?.querySelector('button')
    next?.focus()
  }
}
