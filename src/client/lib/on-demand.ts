import { useCallback, useSyncExternalStore } from 'react'

/** Answers a module which the window starts without: nothing until it has come, and then for the window's life. */
type OnDemand<Module> = {
  (isWanted: boolean): Module | undefined
  /** Has the module ready for whoever wants it next. */
  fetch: () => void
}

/** The module is fetched for the first caller that wants it; a failed load is tried again for the next. */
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
