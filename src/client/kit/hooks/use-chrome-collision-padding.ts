import { createContext, useContext } from 'react'

type CollisionPadding = { top: number; right: number; bottom: number; left: number }
const EDGE = 8

/** How much the window's own bars cover at each edge, in pixels. */
const ChromeInsetContext = createContext<Partial<CollisionPadding>>({})
export const ChromeInsetProvider = ChromeInsetContext.Provider

/** How far floating surfaces stay away from the window's edges, so that they never cover its bars. */
export function useChromeCollisionPadding(): CollisionPadding {
  const inset = useContext(ChromeInsetContext)
  return {
    top: (inset.top ?? 0) + EDGE,
    right: (inset.right ?? 0) + EDGE,
    bottom: (inset.bottom ?? 0) + EDGE,
    left: (inset.left ?? 0) + EDGE,
  }
}
