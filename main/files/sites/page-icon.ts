import { z } from 'zod'
import { fetchIcon, fetchSvg, MAX_BITMAP_BYTES, SVG_TYPE } from './fetch-icon.ts'
import { changingSvg, forgetSvg, keep, keepSvg, readStored, readSvg, type Theme } from './icon-store.ts'
import { FOUND_TTL_MS } from './proxy-icon.ts'
import { isLocalHost, isMainHost, isSiteIconHost, isSvgUrl, siteOf } from './site-hosts.ts'
import { siteIconFor, type SiteIconServices } from './site-icon.ts'

/** How long to keep the SVG of a front page, whatever that page names meanwhile. */
const PAGE_SVG_STANDS_MS = 24 * 60 * 60 * 1000
/** How many of a page's bitmaps to try. */
const MAX_PAGE_ICONS = 4

/** The icons that a page names for itself, and the theme in which it was shown. */
export const PageIconsSchema = z.object({ iconUrls: z.array(z.string()), pageUrl: z.string(), theme: z.enum(['dark', 'light']) })
type PageIcons = z.infer<typeof PageIconsSchema>

/** Stores the icon that an opened page names for itself. Returns whether the icon of its site may have changed. */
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

  // A page's bitmap is the icon of its host. It stands for the whole site only if no other icon of that is known.
  const isMain = isMainHost(page.hostname)
  const host = isMain ? siteOf(page.hostname) : page.hostname
  const isKnown = isMain
    ? (await siteIconFor(host, theme, services).catch(() => undefined)) !== undefined
    : services.now() - ((await readStored(host, services))?.at ?? -Infinity) < FOUND_TTL_MS
  if (isKnown) return false
  const wanted = { accepts: isBitmap, maxBytes: MAX_BITMAP_BYTES, trustedHost: page.host }
  for (const url of named.filter((one) => !isSvgUrl(one)).slice(0, MAX_PAGE_ICONS)) {
    const icon = await fetchIcon(url, wanted, services)
    if (!icon) continue
    await keep(host, icon, services)
    return true
  }
  return false
}

/**
 * A host can serve several products, each with its own icon. The site's icon is that of its front page. Until that is opened, it is the
 * icon of the first page that names one.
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

/** Called when a front page no longer names an SVG. */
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
