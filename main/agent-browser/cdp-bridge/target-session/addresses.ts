import type { Layout } from '../../../shell/contracts.ts'
import { agentPathOfFileUrl } from '../../../shell/paths/file-addresses.ts'
import { unsandboxedOperandRefusal } from '../../../shell/paths/refusals.ts'
import { CdpRefusal, type CdpParams } from '../cdp-messages.ts'

/** Shows what follows as text: whoever judges an address judges what follows. */
const VIEW_SOURCE = /^(?:view-source:)+/i
const OF_SITES = new Set(['http:', 'https:', 'data:', 'blob:'])

/** The address behind every way of writing it; as it came where the browser can't read it either. */
const plainAddress = (address: string) => (URL.parse(address)?.href ?? address).replace(VIEW_SOURCE, '')

/** Whether it is that of a file on this computer. */
export const isLocalAddress = (address: string): boolean => URL.parse(plainAddress(address))?.protocol === 'file:'

/** Whether the file behind a local address lies in the session's folders and is open to it there. */
export function mayReadLocalAddress(layout: Layout, address: string): boolean {
  const path = agentPathOfFileUrl(layout, plainAddress(address))
  return path !== null && unsandboxedOperandRefusal(layout, path, 'read') === undefined
}

/** Whether it belongs to the browser or an extension. Agents get sites, empty pages and files alone. */
function isOwnPageOfBrowser(address: string): boolean {
  const url = URL.parse(plainAddress(address))
  // The browser itself says what is wrong with one that can't be read.
  return url !== null && !OF_SITES.has(url.protocol) && url.protocol !== 'file:' && !/^about:blank(?:$|[?#])/.test(url.href)
}

/** Where a command sends the page. */
export const navigationTargetOf = (method: string, { url }: CdpParams): string | undefined =>
  method === 'Page.navigate' && typeof url === 'string' ? url : undefined

const notYourFile = (address: string): CdpRefusal =>
  new CdpRefusal(`${address}: this file is outside the folders you can read. Open one of your own files, or ask the user for its folder.`)
const notYourPage = (address: string): CdpRefusal =>
  new CdpRefusal(`${address}: this page belongs to the user’s browser and is not open to you. Sites and your own files are.`)

/** Refuses an address that a session's page may not go to. */
export async function checkNavigation(address: string, files: { mayOpen: (address: string) => Promise<boolean> }): Promise<void> {
  if (isOwnPageOfBrowser(address)) throw notYourPage(address)
  if (isLocalAddress(address) && !(await files.mayOpen(address))) throw notYourFile(address)
}
