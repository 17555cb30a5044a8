/** Elements that cover the window while they are open. Closed ones are removed, or marked as closed while they fade out. */
const OVERLAYS = ['[role=dialog]', '[role=alertdialog]', '[role=menu]', '[role=listbox]', '[data-no-window-drag]']
/** Elements within a screen, such as a list of files, and the small windows at the bottom. None of these reach up to the window's bar. */
const BELOW_BAR = ['main *', '[data-compose-window]', '[data-compose-window] *']
const OPEN_OVERLAY = `:is(${OVERLAYS.join()}):not([data-state=closed], ${BELOW_BAR.join()})`

/**
 * Marks the document's root with `data-overlay-open` while anything covers the window. The areas that drag the window would otherwise
 * receive the presses on what is above them, so they are turned off while the mark is there.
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
