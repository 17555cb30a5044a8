import type { CdpParams } from '../cdp-messages.ts'

/** What a connection has set in a page, by method: another page that takes its place gets the same. */
export type Settings = Map<string, CdpParams>

/** What new pages begin with has ids of its own in each page, and is not carried over. */
const SETS = /^(?:Emulation\.set|Network\.(?:emulate|set)|Target\.setAutoAttach$)|\.enable$/

export function noteSetting(settings: Settings, method: string, params: CdpParams): void {
  if (method.endsWith('.disable')) settings.delete(method.replace(/disable$/, 'enable'))
  if (method === 'Emulation.clearDeviceMetricsOverride') settings.delete('Emulation.setDeviceMetricsOverride')
  if (SETS.test(method)) settings.set(method, params)
}
