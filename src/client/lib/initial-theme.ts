export type Theme = 'system' | 'light' | 'dark'
export type ResolvedTheme = 'light' | 'dark'

/** What a window shows for a theme; "system" follows the system's colour scheme at this moment. */
export function resolveTheme(theme: Theme): ResolvedTheme {
  if (theme !== 'system') return theme
  return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
}

/** Marks the document with the theme's class, on which every colour rests. */
export function applyThemeClass(theme: Theme): void {
  const { classList } = document.documentElement
  classList.remove('light', 'dark')
  classList.add(resolveTheme(theme))
}
