import type { Listing } from '../listing.ts'

/** Longer than a new folder takes on a busy computer. After that, there will hardly be one. */
const OPENS_WITHIN_MS = 5000

/** Holds the keys that are pressed after a new folder was asked for, until there is a field for its name. */
export function createKeysForName(listing: Listing, field: { readonly current: HTMLInputElement | null }) {
  let keys: KeyboardEvent[] = []
  let hold: AbortController | undefined
  let limit: ReturnType<typeof setTimeout> | undefined
  let isPassingOn = false

  function end(): void {
    hold?.abort()
    clearTimeout(limit)
    hold = undefined
    keys = []
  }

  function onKey(event: KeyboardEvent): void {
    const { target } = event
    const isHere = target === document.body || (target instanceof Node && listing.root.current?.contains(target) === true)
    // The keys that are passed on aren't trusted. Shortcuts don't depend on the field, or have to reach the browser.
    if (!event.isTrusted || !isHere || event.isComposing || event.ctrlKey || event.metaKey || event.altKey || event.key === 'Tab') return
    event.preventDefault()
    event.stopImmediatePropagation()
    keys.push(event)
  }

  async function passOn(): Promise<void> {
    if (isPassingOn || !field.current || field.current !== document.activeElement) return
    isPassingOn = true
    clearTimeout(limit)
    // The field selects its text only once it has the focus, and each key may open what the next one is meant for.
    const drawn = () => new Promise((resolve) => setTimeout(resolve))
    await drawn()
    for (let key = keys.shift(); key; key = keys.shift()) {
      press(key, document.activeElement)
      await drawn()
    }
    end()
    isPassingOn = false
  }

  return {
    end,
    begin(): void {
      end()
      limit = setTimeout(end, OPENS_WITHIN_MS)
      hold = new AbortController()
      const options = { capture: true, signal: hold.signal }
      window.addEventListener('keydown', onKey, options)
      window.addEventListener('focusin', () => void passOn(), options)
      // Whoever clicks has gone on to something else.
      window.addEventListener('pointerdown', end, options)
    },
  }
}

function press({ code, key, repeat, shiftKey }: KeyboardEvent, target: Element | null): void {
  const isHandled = !target?.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, code, key, repeat, shiftKey }))
  if (isHandled || !(target instanceof HTMLInputElement)) return
  // Only a real key press also changes the text.
  if (key === 'Backspace') document.execCommand('delete')
  else if (Array.from(key).length === 1) document.execCommand('insertText', false, key)
}
