import { filePathOfTesselwickLink, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { OpenTarget } from '../../components/links/open-gestures.ts'
import { runsScript, schemeOf } from './runs-script.ts'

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
  const path = filePathOfTesselwickLink(address) ?? hostPathOfHref(address, base)
  if (path !== undefined) return { kind: 'file', path }
  const scheme = schemeOf(address)
  return scheme === undefined || scheme === 'file' ? { kind: 'none' } : { kind: 'page', url: address }
}

/** What a link inside a document names, or nothing: a place in the document itself, or an address that nothing may open. */
export function openTargetOfHref(href: string, folder?: string): OpenTarget | undefined {
  const target = linkTargetOf(href, folder)
  if (target.kind === 'file') return { kind: 'path', path: target.path }
  if (target.kind === 'screen' || target.kind === 'page') return target
  // Whoever opens it says what is wrong with it.
  return target.kind === 'stay' || runsScript(href) ? undefined : { kind: 'page', url: href }
}

/** The path on this computer that a `file:` address names, or a link relative to `folder`. */
export function hostPathOfHref(href: string, folder?: string): string | undefined {
  // Another host, in either spelling.
  if (/^[/\\]{2}/.test(href)) return undefined
  const scheme = schemeOf(href)
  if (scheme === 'file') return hostPathOfFileUrl(href)
  if (scheme !== undefined || folder === undefined) return undefined
  if (/^[a-z]:/i.test(href)) return href.replaceAll('/', '\\')
  const resolved = URL.parse(href, folderUrlOf(folder))
  return resolved?.protocol === 'file:' ? hostPathOfFileUrl(resolved.href) : undefined
}

/** A folder as the base of relative links: each name is encoded, so that "C#" stays one, and the last separator keeps the last name. */
function folderUrlOf(folder: string): string {
  // A drive is known as one only by its bare colon.
  const url = fileUrlOf(folder).replace(/^(file:\/\/\/[a-z])%3A/i, '$1:')
  return url.endsWith('/') ? url : `${url}/`
}
