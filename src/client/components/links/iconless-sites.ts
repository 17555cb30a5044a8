import { useSyncExternalStore } from 'react'

/** The sites that were found to have no icon, for as long as the window lives: none leaves room for an icon that is taken away again. */
const iconless = new Set<string>()
const listeners = new Set<() => void>()

export function markIconlessThisSession(host: string): void {
  if (iconless.has(host)) return
  iconless.add(host)
  for (const listener of listeners) listener()
}

export const isIconlessThisSession = (host: string): boolean => iconless.has(host)
export const useIsIconlessThisSession = (host: string): boolean => useSyncExternalStore(subscribe, () => iconless.has(host))

function subscribe(changed: () => void) {
  listeners.add(changed)
  return () => listeners.delete(changed)
}
