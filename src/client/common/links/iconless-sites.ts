import { useSyncExternalStore } from 'react'

/** Sites without an icon, remembered until the window closes. This way no space is reserved for an icon and then removed again. */
const iconless = new Set<string>()
const listeners = new Set<() => void>()

export function markIconlessThisSession(host: string): void {
  if (iconless.has(host)) return
  iconless.add(host)
  // The icon may only be missing because the computer is offline.
  if (!navigator.onLine) addEventListener('online', () => siteIconChanged(host), { once: true })
  for (const listener of listeners) listener()
}

const changes = new Map<string, number>()
/** Must be called when a site's icon has changed or been found. */
export function siteIconChanged(host: string): void {
  iconless.delete(host)
  changes.set(host, (changes.get(host) ?? 0) + 1)
  for (const listener of listeners) listener()
}
/** How often a site's icon has changed since the window opened. */
export const useSiteIconChanges = (host: string): number => useSyncExternalStore(subscribe, () => changes.get(host) ?? 0)

export const isIconlessThisSession = (host: string): boolean => iconless.has(host)
export const useIsIconlessThisSession = (host: string): boolean => useSyncExternalStore(subscribe, () => iconless.has(host))

function subscribe(changed: () => void) {
  listeners.add(changed)
  return () => listeners.delete(changed)
}
