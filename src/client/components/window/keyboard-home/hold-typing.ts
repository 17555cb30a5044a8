/** Longer than what a person opened takes to come. */
const HELD_MS = 10_000

type TypingAhead = {
  /** Whether that is the field they were typed for. */
  isFor: (field: HTMLElement) => boolean
  /** What was typed for a field that did not come. */
  onLeft?: (words: string) => void
  /** The field comes even if something that takes no words has the keyboard first. */
  isPatient?: boolean
  withinMs?: number
}

/** Ends the one under way. */
let endCurrent: (() => void) | undefined

/**
 * Holds the letters that a person types on while no field is there to take them, and writes them into the next one that has the
 * keyboard. A press of the pointer ends it: then they are about something else. Answers how to end it.
 */
export function holdTyping({ isFor, isPatient = false, onLeft, withinMs = HELD_MS }: TypingAhead): () => void {
  // Letters that have an owner stay with it.
  if (endCurrent && !onLeft) return () => {}
  endCurrent?.()
  const held = new AbortController()
  const options = { capture: true, signal: held.signal }
  let typed = ''
  const end = () => {
    if (held.signal.aborted) return
    endCurrent = undefined
    held.abort()
    clearTimeout(limit)
    if (typed.trim() !== '') onLeft?.(typed)
  }
  const limit = setTimeout(end, withinMs)
  endCurrent = end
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
    if (!(target instanceof HTMLElement && isFor(target))) return isPatient ? undefined : end()
    // Once the field has settled. What is typed until then waits behind the rest.
    setTimeout(() => {
      // As if it were typed there: the field's own history and draft take it in.
      if (!held.signal.aborted && typed !== '' && document.execCommand('insertText', false, typed)) typed = ''
      end()
    })
  }
  addEventListener('keydown', onKey, options)
  addEventListener('focusin', onFocus, options)
  addEventListener('pointerdown', end, options)
  return end
}
