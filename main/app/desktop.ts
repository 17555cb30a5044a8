import type { Desktop } from '@tesselwick/desktop/index.ts'

let current: Desktop | undefined

/** The browser behind the windows; nothing while none runs yet. */
export const runningBrowser = (): Desktop['browser'] | undefined => current?.browser

/** The windows in which pages are drawn out of sight; nothing where there are none. */
export const drawingWindows = (): Desktop['capabilities']['drawing'] => current?.capabilities.drawing

/** The desktop, for those who may ask before it has started. */
export const runningDesktop = (): Desktop | undefined => current

/** The desktop that runs now. A new one takes its place when the browser had to be started again. */
export function getDesktop(): Desktop {
  if (!current) throw new Error('The desktop has not started')
  return current
}
export const setDesktop = (desktop: Desktop): void => {
  current = desktop
}
