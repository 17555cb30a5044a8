import { useCallback, useSyncExternalStore } from 'react'

/** Returns a module that isn't part of the window's start: undefined until it has loaded, and always defined after that. */
type OnDemand<Module> = {
  (isWanted: boolean): Module | undefined
  /** Loads the module in advance. */
  fetch: () => void
}

/** Loads a module when it is first wanted. If that fails, the next caller tries again. */
export function onDemand<Module>(load: () => Promise<Module>): OnDemand<Module> {
  let loaded: Module | undefined
  let loading: Promise<unknown> | undefined
  const waiting = new Set<() => void>()
  const fetch = () => {
    loading ??= load().then(
      (module) => {
        loaded = module
        for (const tell of waiting) tell()
      },
      () => (loading = undefined),
    )
  }
  const fetchFor = (arrived: () => void) => {
    waiting.add(arrived)
    fetch()
    return () => void waiting.delete(arrived)
  }
  function useOnDemand(isWanted: boolean) {
    const subscribe = useCallback((arrived: () => void) => (isWanted && !loaded ? fetchFor(arrived) : () => {}), [isWanted])
    return useSyncExternalStore(subscribe, () => (isWanted ? loaded : undefined))
  }
  return Object.assign(useOnDemand, { fetch })
}
