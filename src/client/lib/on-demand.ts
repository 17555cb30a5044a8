import { useCallback, useSyncExternalStore } from 'react'

/**
 * A hook that answers a module which the window starts without: nothing until it has come, and then for the window's life. It is
 * fetched for the first caller that wants it; a failed load is tried again for the next.
 */
export function onDemand<Module>(load: () => Promise<Module>): (isWanted: boolean) => Module | undefined {
  let loaded: Module | undefined
  let loading: Promise<unknown> | undefined
  const waiting = new Set<() => void>()
  const fetchFor = (arrived: () => void) => {
    waiting.add(arrived)
    loading ??= load().then(
      (module) => {
        loaded = module
        for (const tell of waiting) tell()
      },
      () => (loading = undefined),
    )
    return () => void waiting.delete(arrived)
  }
  return function useOnDemand(isWanted) {
    const subscribe = useCallback((arrived: () => void) => (isWanted && !loaded ? fetchFor(arrived) : () => {}), [isWanted])
    return useSyncExternalStore(subscribe, () => (isWanted ? loaded : undefined))
  }
}
