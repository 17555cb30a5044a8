import { createContext, useContext, type ComponentType } from 'react'

/**
 * The components that the window renders in its tabs. Routes get them through this context and can't import them, since the content of a
 * tab creates further routers.
 */
export type DrawnByWindow = {
  /** A tab's content, which surrounds the screen of its route. */
  Tab: ComponentType
  /** A new tab beside a chat. */
  NewTab: ComponentType
}
const DrawnByWindowContext = createContext<DrawnByWindow | undefined>(undefined)
export const DrawnByWindowProvider = DrawnByWindowContext.Provider

/** Undefined in a window without tabs. */
export const useDrawnByWindow = (): DrawnByWindow | undefined => useContext(DrawnByWindowContext)
