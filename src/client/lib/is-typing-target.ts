/** Whether a key press landed where the person types, so that single-key and window shortcuts leave it alone. */
export function isTypingTarget(target: EventTarget | null | undefined): boolean {
  if (!(target instanceof HTMLElement)) return false
  return target.isContentEditable || target.matches('input, textarea, select')
}
