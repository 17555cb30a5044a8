import type { CdpParams } from '../cdp-messages.ts'

/** What a connection has set in a page, by method. It is applied again to a page that takes this one's place. */
export type Settings = Map<string, CdpParams>

/** What is in a page only during a turn is carried over by `page-scripts.ts`. */
const SETS = /^(?:Emulation\.set|Network\.(?:emulate|set)|Target\.setAutoAttach$|(?!Fetch\.)\w+\.enable$)/

export function noteSetting(settings: Settings, method: string, params: CdpParams): void {
  if (method.endsWith('.disable')) settings.delete(method.replace(/disable$/, 'enable'))
  if (method === 'Emulation.clearDeviceMetricsOverride') settings.delete('Emulation.setDeviceMetricsOverride')
  if (SETS.test(method)) settings.set(method, params)
}
