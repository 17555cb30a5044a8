import type { Layout } from '../../../shell/contracts.ts'
import { agentPathOfFileUrl } from '../../../shell/paths/file-addresses.ts'
import { unsandboxedOperandRefusal } from '../../../shell/paths/refusals.ts'
import { CdpRefusal, type CdpParams } from '../cdp-messages.ts'

/** Prefixes that show the source of the address after them. The rules apply to that address. */
const VIEW_SOURCE = /^(?:view-source:)+/i
const OF_SITES = new Set(['http:', 'https:', 'data:', 'blob:'])

/**
 * An address in its normal form, without `view-source:`. One that can't be parsed is returned as it is, since the browser can't read it
 * either.
 */
const plainAddress = (address: string) => (URL.parse(address)?.href ?? address).replace(VIEW_SOURCE, '')

/** Whether the address names a file on this computer. */
export const isLocalAddress = (address: string): boolean => URL.parse(plainAddress(address))?.protocol === 'file:'

/** Whether a local address names a file that the session may read. */
export function mayReadLocalAddress(layout: Layout, address: string): boolean {
  const path = agentPathOfFileUrl(layout, plainAddress(address))
  return path !== null && unsandboxedOperandRefusal(layout, path, 'read') === undefined
}

/** Whether the address belongs to the browser itself or to an extension. Agents may open only sites, blank pages and files. */
function isOwnPageOfBrowser(address: string): boolean {
  const url = URL.parse(plainAddress(address))
  // An address that can't be parsed passes: the browser itself reports what is wrong with it.
  return url !== null && !OF_SITES.has(url.protocol) && url.protocol !== 'file:' && !/^about:blank(?:$|[?#])/.test(url.href)
}

/** The address that a command navigates the page to. */
export const navigationTargetOf = (method: string, { url }: CdpParams): string | undefined =>
  method === 'Page.navigate' && typeof url === 'string' ? url : undefined

const notYourFile = (address: string): CdpRefusal =>
  new CdpRefusal(`${address}: this file is outside the folders you can read. Open one of your own files, or ask the user for its folder.`)
const notYourPage = (address: string): CdpRefusal =>
  new CdpRefusal(`${address}: this page belongs to the user’s browser and is not open to you. Sites and your own files are.`)

/** Throws if a session's page may not go to the address. */
export async function checkNavigation(address: string, files: { mayOpen: (address: string) => Promise<boolean> }): Promise<void> {
  if (isOwnPageOfBrowser(address)) throw notYourPage(address)
  if (isLocalAddress(address) && !(await files.mayOpen(address))) throw notYourFile(address)
}
