import type { Desktop, DesktopOptions } from '../types/desktop.ts'

export async function startChromium(options: DesktopOptions): Promise<Desktop> {
  throw new Error(`No browser is started for ${options.appName} yet`)
}
