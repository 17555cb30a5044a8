import { createContext, useContext } from 'react'
import type { ScreenTab } from '../tab-model/window-tab.ts'

const GroupTabContext = createContext<ScreenTab | undefined>(undefined)
/** Whoever draws a screen tab of a chat, a draft or a site provides it. */
export const GroupTabProvider = GroupTabContext.Provider

/** The group tab whose router draws the caller; none in a strip tab. */
export const useGroupTab = (): ScreenTab | undefined => useContext(GroupTabContext)
