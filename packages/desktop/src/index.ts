import type { Desktop, DesktopOptions } from './types/desktop.ts'

export { DesktopError } from './desktop-error.ts'
export type * from './types/desktop.ts'

/**
 * Starts the browser, and resolves once windows can be opened. Call it before loading the rest of the app: the browser starts while other
 * modules load. Rejects with a `DesktopError`.
 */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const { startChromium } = await import('./chromium/start.ts')
  return startChromium(options)
}
