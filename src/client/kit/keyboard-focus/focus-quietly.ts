import { focusForPerson } from './person-writes.ts'

/** Where the caret was in each text with formats. The browser puts it at the start of one that gets the focus again. */
const carets = new WeakMap<Element, readonly [Node, number, Node, number]>()

/** Remembers the carets until `signal` aborts. */
export function rememberCarets(signal: AbortSignal): void {
  const remember = () => {
    const field = document.activeElement
    const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {}
    if (!(field instanceof HTMLElement && field.isContentEditable && anchorNode && focusNode)) return
    if (field.contains(anchorNode) && field.contains(focusNode)) carets.set(field, [anchorNode, anchorOffset!, focusNode, focusOffset!])
  }
  document.addEventListener('selectionchange', remember, { signal })
}

function restoreCaret(field: HTMLElement): void {
  const [anchor, anchorAt, focus, focusAt] = carets.get(field) ?? []
  if (!anchor || !focus || !field.contains(anchor) || !field.contains(focus)) return
  // Somebody may have shortened the text meanwhile.
  const within = (node: Node, offset = 0) => Math.min(offset, node instanceof Text ? node.length : node.childNodes.length)
  getSelection()?.setBaseAndExtent(anchor, within(anchor, anchorAt), focus, within(focus, focusAt))
}

const MARK = 'data-quiet-focus'

/**
 * Focuses an element on behalf of the person: without scrolling, without a focus ring until they press a key, and with a text's caret where
 * it was.
 */
export function focusQuietly(element: HTMLElement): void {
  // A text field shows its caret instead of a ring.
  if (!element.isContentEditable) markQuiet(element)
  if (document.activeElement === element) return
  focusForPerson(() => element.focus({ preventScroll: true }))
  if (element.isContentEditable) restoreCaret(element)
}

/** Hides the element's focus ring until a key is pressed or the focus moves on. */
export function markQuiet(element: HTMLElement): void {
  element.setAttribute(MARK, '')
  const heard = new AbortController()
  const end = () => {
    element.removeAttribute(MARK)
    heard.abort()
  }
  addEventListener('keydown', end, { capture: true, signal: heard.signal })
  element.addEventListener('blur', end, { signal: heard.signal })
}
