import { filePathOfTesselwickLink, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { OpenTarget } from '../../components/links/open-gestures.ts'
import { runsScript, schemeOf } from './runs-script.ts'

/** What a link inside a document names, or nothing: a place in the document itself, or an address that nothing may open. */
export function openTargetOfHref(href: string, folder?: string): OpenTarget | undefined {
  if (!href || href.startsWith('#') || runsScript(href)) return undefined
  const screen = tesselwickLinkOf(href)
  if (screen) return { kind: 'screen', href: screen.href }
  const path = filePathOfTesselwickLink(href) ?? hostPathOfHref(href, folder)
  return path === undefined ? { kind: 'page', url: href } : { kind: 'path', path }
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
