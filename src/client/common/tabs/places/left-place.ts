import { createContext, useContext, useEffectEvent, useLayoutEffect, useMemo, type RefObject } from 'react'
import { useTabId } from '../../../kit/hooks/active-tab.ts'
import { useGroupTab } from '../group-tab.ts'
import { ACTS } from './held-line.ts'
import { captureTabView, restoreTabView, type TabView } from './tab-view.ts'

/** Where the person was in one thing that a tab showed, such as a chat or a file. */
type LeftPlace = {
  view?: TabView | undefined
  /** The place as a viewer describes it that finds it by itself, such as a page and a zoom. It takes the place of `view`. */
  reading?: unknown
}

/** By the tab and what it showed, the latest last. */
const places = new Map<string, LeftPlace>()
const MAX_PLACES = 1000

function notePlace(key: string, place: LeftPlace): void {
  places.delete(key)
  places.set(key, place)
  for (const oldest of places.keys()) if (places.size > MAX_PLACES) places.delete(oldest)
}

type LeftPlaceOptions = {
  /** There is something new to see, or something that the person looked for, which is more important than what was read before. */
  hasNews?: boolean
  root: RefObject<Element | null>
  /** Identifies what is shown in the root. Without it, no place is kept. */
  thing: string | undefined
}

/**
 * Puts the root's content back to where the person left it in the same tab, and notes the place when it is removed. Provide the result to the
 * viewers in it.
 */
export function useLeftPlace({ hasNews = false, root, thing }: LeftPlaceOptions): string | undefined {
  const stripTab = useTabId()
  const tab = useGroupTab()?.id ?? stripTab
  const key = tab === undefined || thing === undefined ? undefined : `${tab} ${thing}`
  const viewLeft = useEffectEvent(() => (hasNews || key === undefined ? undefined : places.get(key)?.view))
  useLayoutEffect(() => {
    const element = root.current
    if (!element || key === undefined) return undefined
    const view = viewLeft()
    const back = view && goBack(element, view)
    return () => {
      back?.stop()
      // Whoever leaves again before everything was there hasn't moved.
      if (back && !back.isOver()) return
      const reading = places.get(key)?.reading
      notePlace(key, reading === undefined ? { view: captureTabView(element) } : { reading })
    }
  }, [key, root])
  return key
}

/** Restores the scroll positions until the person does anything there. */
function goBack(root: Element, { scrolls }: TabView) {
  let isOver = false
  const acted = new AbortController()
  const end = () => {
    isOver = true
    acted.abort()
  }
  const stop = restoreTabView(root, { focus: null, scrolls }, end)
  for (const type of ACTS)
    root.addEventListener(
      type,
      () => {
        stop()
        end()
      },
      { capture: true, passive: true, signal: acted.signal },
    )
  return {
    isOver: () => isOver,
    stop() {
      stop()
      acted.abort()
    },
  }
}

export const LeftPlaceContext = createContext<string | undefined>(undefined)

/** Where the person is in a document, as its viewer describes it. */
export type KeptReading<Reading> = { get: () => Reading | undefined; set: (reading: Reading) => void }

/**
 * Keeps the place of a viewer that finds it by itself, for what shows the same thing in this tab next. The caret is kept beside the scroll
 * position.
 */
export function useKeptReading<Reading>(part?: 'caret'): KeptReading<Reading> {
  const thing = useContext(LeftPlaceContext)
  const key = thing !== undefined && part ? `${thing} ${part}` : thing
  return useMemo(() => {
    let own: unknown
    return {
      get: () => (key === undefined ? own : places.get(key)?.reading) as Reading | undefined,
      set(reading) {
        if (key === undefined) own = reading
        else notePlace(key, { reading })
      },
    }
  }, [key])
}
