/** Takes the focus away from a guest. If the guest were only blurred, the browser would give it back a moment later. */
export function focusNothing(): void {
  const other = document.createElement('span')
  other.tabIndex = -1
  document.body.append(other)
  other.focus({ preventScroll: true })
  other.remove()
}
