/*
 * Reads the browser's online flag through `useSyncExternalStore` and renders the caller again when
 * an `online` or `offline` event changes it.
 */
import { useSyncExternalStore } from 'react'

function subscribe(onChange: () => void) {
  addEventListener('online', onChange)
  addEventListener('offline', onChange)
  return () => {
    removeEventListener('online', onChange)
    removeEventListener('offline', onChange)
  }
}

/** Whether this computer has a connection at all. */
export const useNetworkStatus = (): 'offline' | 'online' => useSyncExternalStore(subscribe, () => (navigator.onLine ? 'online' : 'offline'))
