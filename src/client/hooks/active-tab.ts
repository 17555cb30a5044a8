import { createContext, useContext } from 'react'

/** The tab that something is drawn in; absent for what lies outside every tab. */
type DrawnTab = { id: string; isActive: boolean }
const DrawnTabContext = createContext<DrawnTab | undefined>(undefined)
export const ActiveTabProvider = DrawnTabContext.Provider

/** Whether the caller is in the tab that is up in its window, or outside every tab. */
export const useIsActiveTab = (): boolean => useContext(DrawnTabContext)?.isActive ?? true

export const useTabId = (): string | undefined => useContext(DrawnTabContext)?.id
