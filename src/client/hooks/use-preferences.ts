import { createContext, useContext } from 'react'
import type { Theme } from '../lib/initial-theme.ts'

/** What the interface reads of the workspace's preferences; every window follows the same record. */
export type WindowPreferences = { theme?: Theme | ''; developerMode?: boolean }

export type PreferencesSource = {
  /** Absent until the first record has arrived. */
  preferences?: WindowPreferences
  /** Stores the theme. The window changes when the stored record comes back. */
  setTheme: (theme: Theme) => void
}

/** The window's root provides the live record here. */
export const PreferencesContext = createContext<PreferencesSource>({ setTheme() {} })

export const usePreferences = () => useContext(PreferencesContext)
