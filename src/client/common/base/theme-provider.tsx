/*
 * Turns the stored preference into a light or dark window and shares the result through context.
 * Setting a theme only passes the request to the preferences source; the window changes once the
 * preference itself does.
 */
import { createContext, useContext, useEffect, useLayoutEffect, useMemo, useSyncExternalStore, type ReactNode } from 'react'
import { usePreferences } from './use-preferences.ts'
import { applyThemeClass, resolveTheme, type ResolvedTheme, type Theme } from './initial-theme.ts'
import { matchBrowserFrame, matchPaintedFrame } from '../../kit/hooks/browser-frame.ts'

type ThemeContextValue = { theme: Theme; resolvedTheme: ResolvedTheme; setTheme: (theme: Theme) => void }

export const ThemeProviderContext = createContext<ThemeContextValue | undefined>(undefined)

/** Applies the saved theme to the window, or follows the system's if the person chose that. */
export function ThemeProvider({ children, defaultTheme = 'system' }: { children?: ReactNode; defaultTheme?: Theme }) {
  const { preferences, setTheme } = usePreferences()
  // An empty string also means that no theme is stored, so `||` is needed here instead of `??`.
  const theme = preferences?.theme || defaultTheme
  // Both subscribe functions live outside the component, so React resubscribes only when the
  // choice between them changes.
  const resolvedTheme = useSyncExternalStore(theme === 'system' ? onSchemeChange : onNothing, () => resolveTheme(theme))
  // Runs before the browser paints, so no frame shows the old class. With `system`, `theme` stays
  // the same when the scheme flips, and only `resolvedTheme` triggers this again.
  useLayoutEffect(() => {
    applyThemeClass(theme)
    matchBrowserFrame()
  }, [theme, resolvedTheme])
  useEffect(matchPaintedFrame, [])
  const value = useMemo(() => ({ theme, resolvedTheme, setTheme }), [theme, resolvedTheme, setTheme])
  return <ThemeProviderContext value={value}>{children}</ThemeProviderContext>
}

export function useTheme(): ThemeContextValue {
  const value = useContext(ThemeProviderContext)
  if (!value) throw new Error('useTheme must be used within a ThemeProvider')
  return value
}

function onSchemeChange(changed: () => void) {
  const scheme = matchMedia('(prefers-color-scheme: dark)')
  scheme.addEventListener('change', changed)
  return () => scheme.removeEventListener('change', changed)
}
const onNothing = () => () => {}
