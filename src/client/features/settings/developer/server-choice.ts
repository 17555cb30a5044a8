import type { PlatformApiServer } from '../../../../../main/base/preferences.ts'

export const SERVER_OPTIONS = [
  { value: 'default', label: 'This build’s own' },
  { value: 'production', label: 'Production' },
  { value: 'staging', label: 'Staging' },
  { value: 'local', label: 'This computer' },
  { value: 'custom', label: 'Another address' },
] as const
type ServerOption = (typeof SERVER_OPTIONS)[number]['value']

/** The option for the current setting. */
export const serverOptionOf = (server: PlatformApiServer | undefined): ServerOption =>
  server === undefined ? 'default' : typeof server === 'string' ? server : 'custom'

export type Pick = { pending?: ServerOption; address: string }

/**
 * What remains to be applied after choosing an option. Choosing the current one leaves nothing, unless it has an address that can be
 * changed.
 */
export function pickServer(picked: string, current: { option: ServerOption; baseUrl: string }, before: Pick): Pick {
  const option = SERVER_OPTIONS.find(({ value }) => value === picked)?.value
  if (!option) return before
  if (option === current.option && option !== 'custom') return { address: before.address }
  return { pending: option, address: option === 'custom' && current.option === 'custom' ? current.baseUrl : before.address }
}

/** The value to save for an option. Undefined if the address is invalid. */
export function serverForOption(option: ServerOption, address: string): { server?: PlatformApiServer } | undefined {
  if (option === 'default') return {}
  if (option !== 'custom') return { server: option }
  return /^https?:$/.test(URL.parse(address.trim())?.protocol ?? '') ? { server: { custom: address.trim() } } : undefined
}
