import { z } from 'zod'
import { fetchIcon, fetchSvg, MAX_BITMAP_BYTES, SVG_TYPE } from './fetch-icon.ts'
import { changingSvg, forgetSvg, keep, keepSvg, readSvg, type Theme } from './icon-store.ts'
import { FOUND_TTL_MS } from './proxy-icon.ts'
import { isLocalHost, isSiteIconHost, isSvgUrl, siteOf } from './site-hosts.ts'
import { siteIconFor, type SiteIconServices } from './site-icon.ts'

/** How long the SVG of a front page stands, whatever that page names meanwhile. */
const PAGE_SVG_STANDS_MS = 24 * 60 * 60 * 1000
/** How many of a page's bitmaps are tried. */
const MAX_PAGE_ICONS = 4

/** What a page names for itself, in the theme that it was shown in. */
export const PageIconsSchema = z.object({ iconUrls: z.array(z.string()), pageUrl: z.string(), theme: z.enum(['dark', 'light']) })
type PageIcons = z.infer<typeof PageIconsSchema>

/** Keeps the icon that an opened page names for itself. Answers whether its site may now have another one than before. */
export async function rememberPageIcon({ iconUrls, pageUrl, theme }: PageIcons, services: SiteIconServices): Promise<boolean> {
  const page = URL.parse(pageUrl)
  if (!page || !isWebUrl(page.href) || !isSiteIconHost(page.hostname) || isLocalHost(page.hostname)) return false
  const named = iconUrls.filter(isWebUrl)
  if (!named.length) return false
  const svg = named.find(isSvgUrl)
  if (svg !== undefined) {
    const outcome = await rememberPageSvg(page, svg, theme, services)
    if (outcome !== 'unavailable') return outcome === 'kept'
  } else if (page.pathname === '/') await forgetPageSvgs(page.hostname, services)

  // A page's bitmap is only for a site of which nobody else knows one.
  const known = await siteIconFor(page.hostname, theme, services).catch(() => undefined)
  if (known) return false
  const wanted = { accepts: isBitmap, maxBytes: MAX_BITMAP_BYTES, trustedHost: page.host }
  for (const url of named.filter((one) => !isSvgUrl(one)).slice(0, MAX_PAGE_ICONS)) {
    const icon = await fetchIcon(url, wanted, services)
    if (!icon) continue
    await keep(page.hostname, icon, services)
    return true
  }
  return false
}

/**
 * A host can serve several products, each with an icon of its own. The site's is the one of its front page, and until that is opened
 * the one of the first page that names any.
 */
function rememberPageSvg({ host, hostname, pathname }: URL, url: string, theme: Theme, services: SiteIconServices) {
  const site = siteOf(hostname)
  const slot = `page-${theme}` as const
  const isFrontPage = pathname === '/'
  return changingSvg(site, slot, services, async (): Promise<'kept' | 'settled' | 'unavailable'> => {
    const stored = (await readSvg(site, slot, services))?.record
    if (stored) {
      const age = services.now() - stored.at
      const isSettled =
        (stored.url === url && age < FOUND_TTL_MS) ||
        (stored.isFrontPage ? !isFrontPage || age < PAGE_SVG_STANDS_MS : !isFrontPage && age < FOUND_TTL_MS)
      if (isSettled) return 'settled'
    }
    const bytes = await fetchSvg(url, services, host)
    if (!bytes) return 'unavailable'
    await keepSvg(site, slot, bytes, { isFrontPage: isFrontPage || stored?.isFrontPage === true, url }, services)
    return 'kept'
  })
}

/** For a front page that names no SVG any more. */
async function forgetPageSvgs(host: string, services: SiteIconServices): Promise<void> {
  const site = siteOf(host)
  for (const slot of ['page-dark', 'page-light'] as const)
    await changingSvg(site, slot, services, async () => {
      const stored = await readSvg(site, slot, services)
      if (stored && services.now() - stored.record.at >= PAGE_SVG_STANDS_MS) await forgetSvg(site, slot, services)
    })
}

const isWebUrl = (url: string) => /^https?:$/.test(URL.parse(url)?.protocol ?? '')
const isBitmap = (type: string) => type.startsWith('image/') && type !== SVG_TYPE
