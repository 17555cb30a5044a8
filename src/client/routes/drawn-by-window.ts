import { createContext, useContext, type ComponentType } from 'react'

/**
 * What the window draws in its tabs. Routes take it from here, since every tab has a router of its own: its contents make further
 * routers, and so could not be imported by the routes.
 */
export type DrawnByWindow = {
  /** A tab's content, around the screen of its route. */
  Tab: ComponentType
  /** A new tab beside a chat. */
  NewTab: ComponentType
}
const DrawnByWindowContext = createContext<DrawnByWindow | undefined>(undefined)
export const DrawnByWindowProvider = DrawnByWindowContext.Provider

/** Nothing in a window that has no tabs. */
export const useDrawnByWindow = (): DrawnByWindow | undefined => useContext(DrawnByWindowContext)
