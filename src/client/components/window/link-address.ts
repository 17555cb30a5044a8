import { tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { runsScript, schemeOf } from '../../lib/links/runs-script.ts'

export type LinkTarget =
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
  const scheme = schemeOf(address)
  if (scheme === 'file') return fileAt(address)
  if (scheme !== undefined) return { kind: 'page', url: address }
  const url = base === undefined ? null : URL.parse(address, fileUrlOf(base).replace(/\/*$/, '/'))
  if (!url) return { kind: 'none' }
  url.hash = ''
  url.search = ''
  return fileAt(url.href)
}

function fileAt(url: string): LinkTarget {
  const path = hostPathOfFileUrl(url)
  return path === undefined ? { kind: 'none' } : { kind: 'file', path }
}
