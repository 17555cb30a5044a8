/**
 * Calls `run` once the page has its root element: before any of the page's scripts, and before it is drawn. This works because the parser
 * runs mutation observers before each script. It is sent to the page as text, so it may use nothing from outside itself.
 */
export function beforeScripts(run: () => void) {
  const observer = new MutationObserver(() => {
    if (!document.documentElement) return
    observer.disconnect()
    run()
  })
  observer.observe(document, { childList: true })
}
