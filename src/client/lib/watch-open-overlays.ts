/** What lies over the window while it is open. Closed ones are gone, or say so while they fade. */
const OVERLAYS = ['[role=dialog]', '[role=alertdialog]', '[role=menu]', '[role=listbox]', '[data-no-window-drag]']
/** What stands on a screen, such as a list of files, and the small windows along the foot: none of it reaches the window's bar. */
const BELOW_BAR = ['main *', '[data-compose-window]', '[data-compose-window] *']
const OPEN_OVERLAY = `:is(${OVERLAYS.join()}):not([data-state=closed], ${BELOW_BAR.join()})`

/**
 * Marks the document's root with `data-overlay-open` while anything lies over the window. What moves the window by being dragged
 * swallows presses, also of what is drawn above it, and lets go while the mark is there.
 */
export function watchOpenOverlays(root: Element = document.documentElement): () => void {
  const settle = () => root.toggleAttribute('data-overlay-open', root.querySelector(OPEN_OVERLAY) !== null)
  const observer = new MutationObserver((changes) => {
    if (changes.some(({ type, addedNodes, removedNodes }) => type === 'attributes' || [...addedNodes, ...removedNodes].some(holdsOverlay)))
      settle()
  })
  observer.observe(root, {
    attributeFilter: ['data-state', 'data-no-window-drag', 'role'],
    attributes: true,
    childList: true,
    subtree: true,
  })
  settle()
  return () => observer.disconnect()
}

const holdsOverlay = (node: Node) =>
  node instanceof Element && (node.matches(OVERLAYS.join(',')) || node.querySelector(OVERLAYS.join(',')) !== null)
