import type { AppWindows } from './app-windows.ts'

let current: AppWindows | undefined

/** Returns the app windows of this process, for procedures that windows call. */
export function getAppWindows(): AppWindows {
  if (!current) throw new Error('There are no windows yet')
  return current
}
export const hasAppWindows = (): boolean => current !== undefined
export const setAppWindows = (windows: AppWindows): void => {
  current = windows
}
