import { filePathOfTesselwickLink, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { OpenTarget } from '../../../kit/tools/open-gestures.ts'
import { runsScript, schemeOf } from './runs-script.ts'

type LinkTarget =
  /** There is nothing to open: the link leads to a place in the open document. */
  | { kind: 'stay' }
  /** The link can't be opened. */
  | { kind: 'none' }
  | { kind: 'screen'; href: string }
  | { kind: 'file'; path: string }
  | { kind: 'page'; url: string }

/** Returns what an address leads to that was typed, dropped, or found in a file in the folder `base`. */
export function linkTargetOf(given: string, base?: string): LinkTarget {
  const address = given.trim()
  if (!address || address.startsWith('#')) return { kind: 'stay' }
  const link = tesselwickLinkOf(address)
  if (link) return { kind: 'screen', href: link.href }
  if (runsScript(address)) return { kind: 'none' }
  const path = filePathOfTesselwickLink(address) ?? hostPathOfHref(address, base)
  if (path !== undefined) return { kind: 'file', path }
  const scheme = schemeOf(address)
  return scheme === undefined || scheme === 'file' ? { kind: 'none' } : { kind: 'page', url: address }
}

/** Returns the target of a link in a document, or undefined if it leads to a place in the document itself or must not be opened. */
export function openTargetOfHref(href: string, folder?: string): OpenTarget | undefined {
  const target = linkTargetOf(href, folder)
  if (target.kind === 'file') return { kind: 'path', path: target.path }
  if (target.kind === 'screen' || target.kind === 'page') return target
  // If the address is wrong, whatever opens it reports that.
  return target.kind === 'stay' || runsScript(href) ? undefined : { kind: 'page', url: href }
}

/** Returns the path on this computer for a `file:` address or a link relative to `folder`. */
export function hostPathOfHref(href: string, folder?: string): string | undefined {
  // With either kind of slash, this names another host.
  if (/^[/\\]{2}/.test(href)) return undefined
  const scheme = schemeOf(href)
  if (scheme === 'file') return hostPathOfFileUrl(href)
  if (scheme !== undefined || folder === undefined) return undefined
  if (/^[a-z]:/i.test(href)) return href.replaceAll('/', '\\')
  const resolved = URL.parse(href, folderUrlOf(folder))
  return resolved?.protocol === 'file:' ? hostPathOfFileUrl(resolved.href) : undefined
}

/**
 * Returns a folder's address as the base of relative links. Each name is encoded, so that "C#" stays whole. Without the separator at the
 * end, the last name would be dropped.
 */
function folderUrlOf(folder: string): string {
  // Windows drives are only recognised if their colon isn't encoded.
  const url = fileUrlOf(folder).replace(/^(file:\/\/\/[a-z])%3A/i, '$1:')
  return url.endsWith('/') ? url : `${url}/`
}
