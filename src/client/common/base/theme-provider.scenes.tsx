/*
 * Shows the theme provider with preferences that the test controls. The button prints the current
 * state and asks for the dark theme when clicked.
 */
import { useState } from 'react'
import { PreferencesContext } from './use-preferences.ts'
import type { Theme } from './initial-theme.ts'
import { ThemeProvider, useTheme } from './theme-provider.tsx'

/** The test acts as the main process: `store` sends the record that it would send. */
export function Themed() {
  // Undefined until the test calls `store`, so the provider starts with its default.
  const [theme, setTheme] = useState<Theme>()
  // Kept apart from `theme`, so a click alone doesn't change what is shown.
  const [asked, setAsked] = useState<Theme>()
  Object.assign(window, { store: setTheme })
  return (
    <PreferencesContext value={{ preferences: theme && { theme }, setTheme: setAsked }}>
      <ThemeProvider>
        <Shown asked={asked} />
      </ThemeProvider>
    </PreferencesContext>
  )
}

function Shown({ asked }: { asked?: Theme }) {
  const { resolvedTheme, setTheme, theme } = useTheme()
  return (
    <button onClick={() => setTheme('dark')} type="button">
      {theme} {resolvedTheme} {asked ?? 'nothing'}
    </button>
  )
}
