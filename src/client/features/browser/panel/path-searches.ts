import type { LocatedTypedPath } from '../../../common/files/typed-path/locate-typed-path.ts'
import type { TypedPath } from '../../../common/files/typed-path/typed-path.ts'

type PathSearchServices = {
  locate: (path: TypedPath) => Promise<LocatedTypedPath>
  /** Whether the person has used the tab's page itself since then. Its keys and clicks don't reach the window. */
  isPageUsedSince: (tab: string, time: number) => Promise<boolean>
}
type PathSearch = {
  tab: string
  path: TypedPath
  /** The part of the window that shows the tab. */
  area?: EventTarget | null | undefined
  /** Calls back when the tab goes to another address. Returns a function that ends this. */
  onOtherAddress?: ((call: () => void) => (() => void) | undefined) | undefined
}

/**
 * Finds typed paths for tabs. A slow disk may answer long after the person has gone on to something else in the tab, so that calls the
 * search off.
 */
export function createPathSearches({ isPageUsedSince, locate }: PathSearchServices) {
  const running = new Map<string, { typed: string; end: AbortController }>()
  const cancel = (tab: string) => running.get(tab)?.end.abort()

  return {
    cancel,
    /** Returns undefined if the search is called off, or if the tab is already looking for that path. */
    async find({ area, onOtherAddress, path, tab }: PathSearch): Promise<LocatedTypedPath | undefined> {
      const before = running.get(tab)
      if (before?.typed === path.typed && !before.end.signal.aborted) return undefined
      cancel(tab)
      const end = new AbortController()
      const search = { typed: path.typed, end }
      running.set(tab, search)
      const since = Date.now()
      for (const type of ['keydown', 'pointerdown'])
        area?.addEventListener(type, (event) => isForTab(event) && end.abort(), { capture: true, passive: true, signal: end.signal })
      const stop = onOtherAddress?.(() => end.abort())
      const located = await locate(path).catch((): LocatedTypedPath => ({ kind: 'failed', path: path.shown }))
      const isUsed = await isPageUsedSince(tab, since).catch(() => false) // The tab has no page.
      stop?.()
      if (running.get(tab) === search) running.delete(tab)
      const isOff = isUsed || end.signal.aborted
      end.abort()
      return isOff ? undefined : located
    },
  }
}

/** Enter may be for the same path, and shortcuts may lead to another tab. */
function isForTab(event: Event): boolean {
  if (event.type !== 'keydown') return true
  const { altKey, ctrlKey, key, metaKey } = event as KeyboardEvent
  return !altKey && !ctrlKey && !metaKey && !/^(?:Alt|AltGraph|Control|Enter|Meta|Shift)$/.test(key)
}
