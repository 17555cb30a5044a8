import type { Element } from 'hast'
import { filePathOfTesselwickLink, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { chatFilePathFromHref, isChatFileHref, isDriveHref, spellDriveForShell } from '@tesselwick/shared/chat-file-hrefs.ts'

/** The schemes that a web page may link to. */
const SAFE_SCHEMES = /^(?:https?|ircs?|mailto|xmpp)$/i

/** The sanitized URL for a link or picture in an untrusted text. Returns "" if it isn't allowed. */
export function markdownUrlTransform(url: string, attribute: string, { tagName }: Pick<Element, 'tagName'>): string {
  if (attribute === 'src' && tagName === 'img' && url.startsWith('data:')) return url
  if (attribute === 'href') {
    if (tesselwickLinkOf(url)) return url
    const path = filePathOfTesselwickLink(url)
    if (path !== undefined) return spellDriveForShell(path)
    if (isChatFileHref(url)) return url
  }
  if (attribute === 'src' && isDriveHref(url)) return chatFilePathFromHref(url)
  if (!/^file:/i.test(url)) return withSafeScheme(url)
  const file = URL.parse(url)
  return file ? spellDriveForShell(file.pathname) : ''
}

/** A colon after a slash, a question mark or a hash doesn't end a scheme. */
function withSafeScheme(url: string): string {
  const scheme = /^([^/?#:]*):/.exec(url)?.[1]
  return scheme === undefined || SAFE_SCHEMES.test(scheme) ? url : ''
}
