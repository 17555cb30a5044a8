import type { Desktop } from '@tesselwick/desktop/index.ts'

let current: Desktop | undefined

/** Returns the browser behind the windows, or undefined if none is running yet. */
export const runningBrowser = (): Desktop['browser'] | undefined => current?.browser

/** Returns the hidden windows in which pages are drawn, if there are any. */
export const drawingWindows = (): Desktop['capabilities']['drawing'] => current?.capabilities.drawing

/** Returns the desktop, or undefined if it hasn't started yet. */
export const runningDesktop = (): Desktop | undefined => current

/** Returns the running desktop. It changes when the browser has to be restarted. Throws before the start. */
export function getDesktop(): Desktop {
  if (!current) throw new Error('The desktop has not started')
  return current
}
export const setDesktop = (desktop: Desktop): void => {
  current = desktop
}
