/** Whether the person is looking at this window. A visible window without the focus doesn't count. */
const isWindowSeen = (): boolean => document.visibilityState === 'visible' && document.hasFocus()

const waiting = new Set<() => void>()
let isListening = false

function runSeen() {
  if (!isWindowSeen()) return
  const due = Array.from(waiting)
  waiting.clear()
  for (const run of due) run()
}

/** Calls `run` once the person looks at the window, at once if they already do. Returns a function that cancels this. */
export function whenWindowSeen(run: () => void): () => void {
  if (isWindowSeen()) {
    run()
    return () => {}
  }
  // If the same function waits twice, it must run twice.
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
