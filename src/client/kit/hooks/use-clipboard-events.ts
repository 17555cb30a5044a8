import { useEffect, useEffectEvent } from 'react'

/**
 * Handles copying, cutting and pasting while an element itself has the keyboard, and not a field in it. The browser sends these events to
 * where its caret is, which can be anywhere if the element's own text can't be selected. So they are taken before anything there hears them.
 */
export function useClipboardEvents(element: Element | null, onEvent: (event: ClipboardEvent) => void): void {
  const handle = useEffectEvent(onEvent)
  useEffect(() => {
    if (!element) return undefined
    const left = new AbortController()
    const first = { capture: true, signal: left.signal }
    const hasKeyboard = () => document.activeElement === element
    for (const type of ['copy', 'cut', 'paste'] as const) document.addEventListener(type, (event) => hasKeyboard() && handle(event), first)
    // The window's Copy command first asks whether there is anything to copy, because the page has no selected text.
    for (const type of ['beforecopy', 'beforecut'])
      document.addEventListener(type, (event) => hasKeyboard() && event.preventDefault(), first)
    return () => left.abort()
  }, [element])
}
