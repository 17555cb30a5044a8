import { useSyncExternalStore } from 'react'

/** The sites that were found to have no icon, for as long as the window lives: none leaves room for an icon that is taken away again. */
const iconless = new Set<string>()
const listeners = new Set<() => void>()

export function markIconlessThisSession(host: string): void {
  if (iconless.has(host)) return
  iconless.add(host)
  // Without a network nobody could be asked about the site.
  if (!navigator.onLine) addEventListener('online', () => siteIconChanged(host), { once: true })
  for (const listener of listeners) listener()
}

const changes = new Map<string, number>()
/** A site has another icon than before, or its first. */
export function siteIconChanged(host: string): void {
  iconless.delete(host)
  changes.set(host, (changes.get(host) ?? 0) + 1)
  for (const listener of listeners) listener()
}
/** How often the site's icon has changed while the window was open. */
export const useSiteIconChanges = (host: string): number => useSyncExternalStore(subscribe, () => changes.get(host) ?? 0)

export const isIconlessThisSession = (host: string): boolean => iconless.has(host)
export const useIsIconlessThisSession = (host: string): boolean => useSyncExternalStore(subscribe, () => iconless.has(host))

function subscribe(changed: () => void) {
  listeners.add(changed)
  return () => listeners.delete(changed)
}
