import { createContext, useContext } from 'react'

/** The tab in which a component is rendered. Undefined outside every tab. */
type DrawnTab = { id: string; isActive: boolean }
const DrawnTabContext = createContext<DrawnTab | undefined>(undefined)
export const ActiveTabProvider = DrawnTabContext.Provider

/** Whether the calling component is in its window's active tab, or outside every tab. */
export const useIsActiveTab = (): boolean => useContext(DrawnTabContext)?.isActive ?? true

export const useTabId = (): string | undefined => useContext(DrawnTabContext)?.id
