import type { WebServices } from './ask-site.ts'
import type { Icon } from './fetch-icon.ts'
import {
  readBytes,
  readStored,
  readSvg,
  recordLegible,
  svgIcon,
  svgPath,
  type IconStore,
  type KeptSvg,
  type SvgSlot,
  type Theme,
} from './icon-store.ts'
import { proxyIconFor } from './proxy-icon.ts'
import { isLocalHost, isMainHost, isSiteIconHost, siteOf } from './site-hosts.ts'

export type SiteIconServices = IconStore &
  WebServices & {
    /** Whether an SVG is legible on a theme's background; undefined if it can't be measured now. */
    isLegible: (svg: Uint8Array, theme: Theme) => Promise<boolean | undefined>
  }

/**
 * The icon of a host in a theme. Prefers the SVG that its site names, if that is legible, and otherwise uses a bitmap or its source.
 * Undefined if the host has none. Rejects if that can't be found out now.
 *
 * Agents write links, and whoever owns a domain learns of every name below it that is looked up. So the icon service is only told the site,
 * and a host's own bitmap comes from its pages once the person has opened one.
 */
export async function siteIconFor(host: string, theme: Theme, services: SiteIconServices): Promise<Icon | undefined> {
  if (!isSiteIconHost(host) || isLocalHost(host)) return undefined
  const site = siteOf(host)
  const other = theme === 'light' ? 'dark' : 'light'
  for (const seenIn of [theme, other] as const) {
    const own = await legibleSvg(site, `page-${seenIn}`, theme, services)
    if (own) return own
  }
  const ownBitmap = await ownBitmapOf(host, services)
  if (ownBitmap) return ownBitmap
  const bitmap = await proxyIconFor(site, services)
  return bitmap && ((await legibleSvg(site, 'proxy', theme, services)) ?? bitmap)
}

async function ownBitmapOf(host: string, store: IconStore): Promise<Icon | undefined> {
  const record = isMainHost(host) ? undefined : await readStored(host, store)
  return record?.found ? readBytes(host, record, store) : undefined
}

async function legibleSvg(name: string, slot: SvgSlot, theme: Theme, services: SiteIconServices): Promise<Icon | undefined> {
  const kept = await readSvg(name, slot, services)
  const isLegible = kept && (kept.record.legible[theme] ?? (await measureOnce(name, slot, theme, kept, services)))
  return isLegible ? svgIcon(kept) : undefined
}

const measuring = new Map<string, Promise<boolean | undefined>>()

/** Measures an SVG for all who ask at the same time, and writes the measure down. */
function measureOnce(name: string, slot: SvgSlot, theme: Theme, { bytes, record }: KeptSvg, services: SiteIconServices) {
  const key = [svgPath(name, slot, services), theme, record.at].join(' ')
  const measure = async () => {
    try {
      const isLegible = await services.isLegible(bytes, theme)
      if (isLegible !== undefined) await recordLegible(name, slot, record, { [theme]: isLegible }, services)
      return isLegible
    } catch {
      // Measure again next time. Until then the bitmap is used.
      return undefined
    } finally {
      measuring.delete(key)
    }
  }
  const shared = measuring.get(key) ?? measure()
  measuring.set(key, shared)
  return shared
}
