/** Saves when the person leaves an editor or its window. Returns a function that removes the listeners. */
export function flushOnLeave(flush: () => unknown, root?: HTMLElement): () => void {
  const listening = new AbortController()
  const { signal } = listening
  root?.addEventListener(
    'focusout',
    ({ relatedTarget }) => {
      if (!(relatedTarget instanceof Node && root.contains(relatedTarget))) flush()
    },
    { signal },
  )
  document.addEventListener('visibilitychange', () => document.visibilityState === 'hidden' && flush(), { signal })
  addEventListener('beforeunload', () => void flush(), { signal })
  return () => listening.abort()
}
