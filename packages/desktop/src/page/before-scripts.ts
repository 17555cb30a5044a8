/**
 * Calls `run` once the page has its root element: before any of its own scripts, and before it is drawn. The parser lets observers run
 * ahead of each script. Handed over as text: it may use nothing from outside itself.
 */
export function beforeScripts(run: () => void) {
  const observer = new MutationObserver(() => {
    if (!document.documentElement) return
    observer.disconnect()
    run()
  })
  observer.observe(document, { childList: true })
}
