import { STORED_KINDS, type Cookie, type Partition } from '@tesselwick/desktop/types/partitions.ts'
import { siteOf } from '../../files/sites/site-hosts.ts'
import type { SiteData } from './procedures.ts'

/** All that sites can store. What the browser keeps for itself is no site's. */
export const SITE_STORAGES = STORED_KINDS.filter((kind) => kind !== 'cache')

/** The sites that have cookies, those with the most first. Hosts of one owner are one site. */
function cookieSitesOf(cookies: readonly Pick<Cookie, 'domain'>[]): string[] {
  const hosts = cookies.map(({ domain }) => domain.replace(/^\./, '')).filter(Boolean)
  const bySite = Map.groupBy(hosts, siteOf)
  return Array.from(bySite)
    .toSorted(([one, its], [other, others]) => others.length - its.length || one.localeCompare(other))
    .map(([site]) => site)
}

type SiteDataServices = {
  /** The session that all pages share. */
  session: () => Pick<Partition, 'clear' | 'cookies'>
  /** What the person decided for sites, which goes with what these have stored. */
  forgetDecisions: () => void
}

/** Clears for all time: the browser can't tell when any of it was written. */
export const createSiteData = ({ forgetDecisions, session }: SiteDataServices): SiteData => ({
  amounts: async () => ({ cookieSites: cookieSitesOf(await session().cookies.all()) }),
  async clearBrowsingData({ cache, siteData }) {
    if (siteData) {
      await session().clear({ kinds: SITE_STORAGES })
      forgetDecisions()
    }
    if (cache) await session().clear({ kinds: ['cache'] })
  },
})
