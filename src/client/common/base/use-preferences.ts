import { createContext, useContext } from 'react'
import type { Theme } from './initial-theme.ts'

/** The workspace's preferences that the interface uses. All windows follow the same record. */
export type WindowPreferences = { theme?: Theme | ''; developerMode?: boolean }

export type PreferencesSource = {
  /** Undefined until the first record has arrived. */
  preferences?: WindowPreferences
  /** Stores the theme. The window changes when the stored record arrives. */
  setTheme: (theme: Theme) => void
}

/** The window's root provides the live preferences. */
export const PreferencesContext = createContext<PreferencesSource>({ setTheme() {} })

export const usePreferences = () => useContext(PreferencesContext)
