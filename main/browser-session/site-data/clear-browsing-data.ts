import { STORED_KINDS, type Cookie, type Partition } from '@tesselwick/desktop/types/partitions.ts'
import { signInSites } from '../../files/sites/sign-in-sites.ts'
import { siteOf } from '../../files/sites/site-hosts.ts'
import type { SiteData } from './procedures.ts'

/** Everything that sites can store. The cache belongs to the browser. */
export const SITE_STORAGES = STORED_KINDS.filter((kind) => kind !== 'cache')

/** The cookies of a whole domain have a dot before it. */
const hostOf = ({ domain }: Pick<Cookie, 'domain'>) => domain.replace(/^\./, '')

/** The sites that have cookies, most cookies first. Hosts with the same owner count as one site. */
function cookieSitesOf(cookies: readonly Pick<Cookie, 'domain'>[]): string[] {
  const hosts = cookies.map(hostOf).filter(Boolean)
  const bySite = Map.groupBy(hosts, siteOf)
  return Array.from(bySite)
    .toSorted(([one, its], [other, others]) => others.length - its.length || one.localeCompare(other))
    .map(([site]) => site)
}

type SiteDataServices = {
  /** The session shared by all pages. */
  session: () => Pick<Partition, 'clear' | 'cookies'>
  /** Deletes the person's decisions about sites, along with the sites' data. */
  forgetDecisions: () => void
}

/** Clears the data of any age, because the browser doesn't record when it was written. */
export const createSiteData = ({ forgetDecisions, session }: SiteDataServices): SiteData => ({
  amounts: async () => ({ cookieSites: cookieSitesOf(await session().cookies.all()) }),
  async clearBrowsingData({ cache, siteData }) {
    if (siteData) {
      await session().clear({ kinds: SITE_STORAGES })
      forgetDecisions()
    }
    if (cache) await session().clear({ kinds: ['cache'] })
  },
  async signOut(addresses) {
    const { clear, cookies } = session()
    const sites = signInSites(addresses)
    const held = (await cookies.all()).filter((cookie) => sites.includes(siteOf(hostOf(cookie))))
    await cookies.remove(held)
    // Some sites keep their sign-in in a page's storage.
    const origins = [...addresses.map((address) => new URL(address).origin), ...held.map((cookie) => `https://${hostOf(cookie)}`)]
    for (const origin of new Set(origins)) await clear({ kinds: SITE_STORAGES, origin })
  },
})
