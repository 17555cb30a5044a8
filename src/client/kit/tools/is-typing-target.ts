/** Whether a key was pressed in a place where the person types. Single-key and window shortcuts must then ignore it. */
export function isTypingTarget(target: EventTarget | null | undefined): boolean {
  if (!(target instanceof HTMLElement)) return false
  return target.isContentEditable || target.matches('input, textarea, select')
}
