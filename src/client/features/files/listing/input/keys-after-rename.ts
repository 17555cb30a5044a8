import type { Listing } from '../listing.ts'

/** Longer than a rename takes on a busy computer. After that, nobody expects what they pressed to still happen. */
const SETTLED_WITHIN_MS = 2000

/**
 * Holds the keys that are pressed in the listing after a new name was confirmed, until the renamed row is listed and selected. Otherwise, a
 * fast "Enter, down, F2" would rename another file, because for a moment no row is selected. It also holds a new folder's name until there is
 * a field for it.
 */
export function createKeysAfterRename(listing: Listing, field: { readonly current: HTMLInputElement | null }) {
  let keys: KeyboardEvent[] = []
  let hold: AbortController | undefined
  let limit: ReturnType<typeof setTimeout> | undefined
  let isPassingOn = false
  let isForField = false

  function end(): void {
    hold?.abort()
    clearTimeout(limit)
    hold = undefined
    keys = []
  }

  function onKey(event: KeyboardEvent): void {
    const { target } = event
    const isHere = target === document.body || (target instanceof Node && listing.root.current?.contains(target) === true)
    // The keys that are passed on aren't trusted. Shortcuts don't depend on the selected row, or have to reach the browser.
    if (!event.isTrusted || !isHere || event.isComposing || event.ctrlKey || event.metaKey || event.altKey || event.key === 'Tab') return
    event.preventDefault()
    event.stopImmediatePropagation()
    keys.push(event)
  }

  const isSettled = () => {
    const { phase } = listing.getState().rename
    if (phase === 'editing') return field.current !== null && field.current === document.activeElement
    return phase === 'idle' && !isForField && listing.leadRow !== undefined
  }

  return {
    end,
    /** `opensField` says that a field for a name is about to open, and the keys are for that. */
    begin({ opensField = false } = {}): void {
      isForField = opensField
      clearTimeout(limit)
      limit = setTimeout(end, SETTLED_WITHIN_MS)
      if (hold) return
      hold = new AbortController()
      const options = { capture: true, signal: hold.signal }
      window.addEventListener('keydown', onKey, options)
      // Whoever clicks has gone on to something else.
      window.addEventListener('pointerdown', end, options)
    },
    /** Must be called after each render. Passes the keys on, one after the other, as soon as they reach the row that they are meant for. */
    async passOn(): Promise<void> {
      if (!hold || isPassingOn) return
      isPassingOn = true
      while (hold && isSettled()) {
        const key = keys.shift()
        if (!key) end()
        else press(key, field.current ?? listing.root.current)
        // The next key may be meant for what this one opens.
        await new Promise((resolve) => setTimeout(resolve))
      }
      isPassingOn = false
    },
  }
}

function press({ code, key, repeat, shiftKey }: KeyboardEvent, target: HTMLElement | null): void {
  const isHandled = !target?.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, code, key, repeat, shiftKey }))
  if (isHandled || !(target instanceof HTMLInputElement)) return
  // Only a real key press also changes the text.
  if (key === 'Backspace') document.execCommand('delete')
  else if (Array.from(key).length === 1) document.execCommand('insertText', false, key)
}
