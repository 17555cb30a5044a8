import { tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { hostPathOfHref } from '../../lib/links/open-target.ts'
import { runsScript, schemeOf } from '../../lib/links/runs-script.ts'

type LinkTarget =
  /** There is nothing to open: it leads to a place in what is open. */
  | { kind: 'stay' }
  /** It cannot be opened. */
  | { kind: 'none' }
  | { kind: 'screen'; href: string }
  | { kind: 'file'; path: string }
  | { kind: 'page'; url: string }

/** What an address leads to that was typed, dropped, or named by a file in the folder `base`. */
export function linkTargetOf(given: string, base?: string): LinkTarget {
  const address = given.trim()
  if (!address || address.startsWith('#')) return { kind: 'stay' }
  const link = tesselwickLinkOf(address)
  if (link) return { kind: 'screen', href: link.href }
  if (runsScript(address)) return { kind: 'none' }
  const path = hostPathOfHref(address, base)
  if (path !== undefined) return { kind: 'file', path }
  const scheme = schemeOf(address)
  return scheme === undefined || scheme === 'file' ? { kind: 'none' } : { kind: 'page', url: address }
}
