import { getDomain, parse } from 'tldts'
import { isPublicPage } from './public-addresses.ts'

/** Longer ones fit into no file's name. */
const MAX_HOST_LENGTH = 200

/** Whether a host can have an icon at all: one below a domain that is sold, whose name may be told to the service that finds icons. */
export function isSiteIconHost(host: string): boolean {
  const { domain, hostname, isIcann } = parse(host)
  return hostname === host && host.length <= MAX_HOST_LENGTH && /^[a-z\d._-]+$/.test(host) && domain !== null && isIcann === true
}

export const isLocalHost = (host: string): boolean => !isPublicPage(`https://${host}/`)

/** What the person knows as one site: all hosts of one owner. */
export const siteOf = (host: string): string => getDomain(host, { allowPrivateDomains: true }) ?? host

export const isSvgUrl = (url: string): boolean => /\.svg$/i.test(URL.parse(url)?.pathname ?? '')
