import { getDomain, parse } from 'tldts'
import { isPublicPage } from '../../base/network/public-addresses.ts'

/** A longer name doesn't fit into a file name. */
const MAX_HOST_LENGTH = 200

/**
 * Whether a host can have an icon at all. Only hosts under a registered domain count, since their names may be sent to the icon service.
 */
export function isSiteIconHost(host: string): boolean {
  const { domain, hostname, isIcann } = parse(host)
  return hostname === host && host.length <= MAX_HOST_LENGTH && /^[a-z\d._-]+$/.test(host) && domain !== null && isIcann === true
}

export const isLocalHost = (host: string): boolean => !isPublicPage(`https://${host}/`)

/** What a person sees as one site: all hosts of one owner. */
export const siteOf = (host: string): string => getDomain(host, { allowPrivateDomains: true }) ?? host

/** Whether a host stands for its whole site, so that it has no icon of its own. */
export const isMainHost = (host: string): boolean => host.replace(/^www\./, '') === siteOf(host)

export const isSvgUrl = (url: string): boolean => /\.svg$/i.test(URL.parse(url)?.pathname ?? '')
