import { commitOpenFields } from '../../../kit/tools/open-fields.ts'
import { api } from '../../base/bridge-api.ts'

/** Saves when the person leaves an editor or its window, or when the app ends. Returns a function that removes the listeners. */
export function flushOnLeave(flush: () => Promise<void>, root?: HTMLElement): () => void {
  const listening = new AbortController()
  const { signal } = listening
  root?.addEventListener(
    'focusout',
    ({ relatedTarget }) => {
      if (!(relatedTarget instanceof Node && root.contains(relatedTarget))) void flush()
    },
    { signal },
  )
  document.addEventListener('visibilitychange', () => document.visibilityState === 'hidden' && void flush(), { signal })
  const saveLast = () => {
    commitOpenFields()
    return flush()
  }
  // A window that is reloaded has only this event. The app waits for the save before it closes a window or ends.
  addEventListener('beforeunload', () => void saveLast(), { signal })
  const stopHearing = api?.onLeaving(saveLast)
  return () => {
    listening.abort()
    stopHearing?.()
  }
}
