/** Takes the keyboard from a guest that has it. One that is only blurred gets it back from the browser a moment later. */
export function focusNothing(): void {
  const other = document.createElement('span')
  other.tabIndex = -1
  document.body.append(other)
  other.focus({ preventScroll: true })
  other.remove()
}
