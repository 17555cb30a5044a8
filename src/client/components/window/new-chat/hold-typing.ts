/** Longer than a chat takes to open. */
const HELD_MS = 10_000

/**
 * Holds the letters that a person types on while no field is there to take them, and writes them into the next one that has the
 * keyboard. A press of the pointer ends it: then they are about something else.
 */
export function holdTyping(): void {
  const held = new AbortController()
  const options = { capture: true, signal: AbortSignal.any([held.signal, AbortSignal.timeout(HELD_MS)]) }
  let typed = ''
  const onKey = (event: KeyboardEvent) => {
    const isShortcut = (event.ctrlKey || event.metaKey || event.altKey) && !event.getModifierState('AltGraph')
    const letters = Array.from(typed)
    if (isShortcut || event.isComposing) return
    if (event.key === 'Backspace') typed = letters.slice(0, -1).join('')
    else if (Array.from(event.key).length === 1) typed += event.key
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  const onFocus = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement && target.isContentEditable)) return held.abort()
    // Once the field has settled. What is typed until then waits behind the rest.
    setTimeout(() => {
      held.abort()
      // As if it were typed there: the field's own history and draft take it in.
      if (typed !== '') document.execCommand('insertText', false, typed)
    })
  }
  addEventListener('keydown', onKey, options)
  addEventListener('focusin', onFocus, options)
  addEventListener('pointerdown', () => held.abort(), options)
}
