import type { AppLink } from '@tesselwick/shared/app-links.ts'
import { getSiteIconUrl } from '../../../../shared/app-files.ts'
import { isIconlessThisSession, markIconlessThisSession } from '../../links/iconless-sites.ts'
import { tesselwickMark } from '../../ui/tesselwick-mark.ts'

const hostOf = (href: string) => URL.parse(href)?.hostname || href

/** Where the app keeps a site's icon. No site hears that it was named. */
export const siteIconUrlOf = (href: string): string =>
  getSiteIconUrl(hostOf(href), document.documentElement.classList.contains('dark') ? 'dark' : 'light')

/** The icon in front of a web link. It takes no room until it is there, and none for a site without one. */
export function siteIcon(href: string, iconUrl: string): HTMLImageElement {
  const image = document.createElement('img')
  image.className = 'md-site-icon'
  image.alt = ''
  image.draggable = false
  image.hidden = true
  if (isIconlessThisSession(hostOf(href))) return image
  image.addEventListener('load', () => (image.hidden = false))
  image.addEventListener('error', () => markIconlessThisSession(hostOf(href)))
  image.src = iconUrl
  return image
}

/** What holds the glyph in front of a link into the app. A task's is the app's own mark. */
export function appChipIcon({ kind }: Pick<AppLink, 'kind'>): HTMLElement {
  const icon = document.createElement('span')
  icon.className = 'md-app-chip-icon'
  icon.contentEditable = 'false'
  if (kind !== 'task') return icon
  icon.classList.add('is-task')
  icon.append(tesselwickMark(12))
  return icon
}
