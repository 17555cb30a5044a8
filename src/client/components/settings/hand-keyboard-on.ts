/** For the `ref` of a list's rows: a row that goes while it has the keyboard hands it to its neighbour, not to nobody. */
export function handKeyboardOn(row: HTMLElement | null): (() => void) | undefined {
  if (!row) return undefined
  return () => {
    if (!row.contains(document.activeElement)) return
    const neighbour = row.nextElementSibling ?? row.previousElementSibling
    const inNeighbour = Array.from(neighbour?.querySelectorAll('button') ?? []).at(-1)
    const next = inNeighbour ?? row.closest('[data-slot=settings-page]')?.querySelector('button')
    next?.focus()
  }
}
