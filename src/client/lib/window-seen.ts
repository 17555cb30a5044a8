/** Whether a person looks at this window: one on screen without the focus does not count. */
const isWindowSeen = (): boolean => document.visibilityState === 'visible' && document.hasFocus()

const waiting = new Set<() => void>()
let isListening = false

function runSeen() {
  if (!isWindowSeen()) return
  const due = Array.from(waiting)
  waiting.clear()
  for (const run of due) run()
}

/** Runs once the window is seen, at once if it is. The answered function keeps it from running. */
export function whenWindowSeen(run: () => void): () => void {
  if (isWindowSeen()) {
    run()
    return () => {}
  }
  // Two waits of one function are two.
  const own = () => run()
  waiting.add(own)
  if (!isListening) {
    isListening = true
    window.addEventListener('focus', runSeen)
    document.addEventListener('focusin', runSeen)
    document.addEventListener('visibilitychange', runSeen)
  }
  return () => void waiting.delete(own)
}
