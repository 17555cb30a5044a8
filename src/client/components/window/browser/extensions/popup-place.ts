/** As wide as popups begin; they grow with what they hold. */
const POPUP_WIDTH = 360

/** Where on the screen the popup of a button opens: below it, with their right edges in line. */
export function popupPlace(button: Element): { x: number; y: number } {
  const { bottom, right } = button.getBoundingClientRect()
  // What the system draws around the window's page.
  const frame = { left: (outerWidth - innerWidth) / 2, top: outerHeight - innerHeight }
  return { x: Math.round(Math.max(screenX + frame.left + right - POPUP_WIDTH, 0)), y: Math.round(screenY + frame.top + bottom) }
}
