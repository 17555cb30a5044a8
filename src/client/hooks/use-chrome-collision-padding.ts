import { createContext, useContext } from 'react'

type CollisionPadding = { top: number; right: number; bottom: number; left: number }
const EDGE = 8

/** The bands, in pixels, that the window's own chrome covers at its edges. */
const ChromeInsetContext = createContext<Partial<CollisionPadding>>({})
export const ChromeInsetProvider = ChromeInsetContext.Provider

/** How far floating surfaces keep from the window's edges, so that they never lie over its chrome. */
export function useChromeCollisionPadding(): CollisionPadding {
  const inset = useContext(ChromeInsetContext)
  return {
    top: (inset.top ?? 0) + EDGE,
    right: (inset.right ?? 0) + EDGE,
    bottom: (inset.bottom ?? 0) + EDGE,
    left: (inset.left ?? 0) + EDGE,
  }
}
