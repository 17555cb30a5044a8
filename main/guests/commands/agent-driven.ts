/** Commands after which a page may take the window's focus to itself. */
const BOUNCING = new Set([
  'DOM.focus',
  'Input.dispatchMouseEvent',
  'Input.dispatchTouchEvent',
  'Page.bringToFront',
  'Page.navigate',
  'Page.navigateToHistoryEntry',
  'Page.reload',
])
export const bouncesGuestFocus = (method: string): boolean => BOUNCING.has(method)

/** An agent that sends one of these is at work in the page. */
export const isAgentDrivenCommand = (method: string): boolean => method.startsWith('Input.') || bouncesGuestFocus(method)
