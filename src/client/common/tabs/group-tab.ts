import { createContext, useContext } from 'react'
import type { ScreenTab } from './model/window-tab.ts'

const GroupTabContext = createContext<ScreenTab | undefined>(undefined)
/** Provided by the component that draws a screen tab of a chat, a draft or a site. */
export const GroupTabProvider = GroupTabContext.Provider

/** The group tab whose router draws the caller. Undefined in a strip tab. */
export const useGroupTab = (): ScreenTab | undefined => useContext(GroupTabContext)
