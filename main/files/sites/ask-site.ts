import { lookup } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { proxyOf } from '../../base/network/network.ts'
import { isOtherComputer, isPublicAddress, isPublicPage } from '../../base/network/public-addresses.ts'

/** How to reach the internet. */
export type WebServices = {
  /** Requests an address without cookies and without following redirects. With `addresses`, connects only to one of those. */
  fetch: (url: string, request: WebRequest) => Promise<Response>
  /** The IP addresses of a host. An IP address stands for itself. Empty if only the network's proxy can look up the name. */
  resolveHost: (host: string) => Promise<string[]>
}
type WebRequest = { addresses?: readonly string[]; headers?: Record<string, string>; signal: AbortSignal }

type Asked = {
  headers: Record<string, string>
  signal: AbortSignal
  /** Whether a site may be asked without encryption. */
  plain?: boolean
  /** The host and port of a site that the person has opened. It may be in their own network, but not on this computer. */
  trustedHost?: string
}

const MAX_REDIRECTS = 5

/**
 * Sends a request to a site and follows its redirects, as long as every step leads to the internet. The IP addresses of a name are checked
 * first, and then only those are connected to. So a name can't switch to another computer in between.
 */
export async function askSite(
  address: string,
  { headers, plain = false, signal, trustedHost }: Asked,
  { fetch, resolveHost }: WebServices,
): Promise<Response | undefined> {
  let url = URL.parse(address)
  for (let redirects = 0; url && redirects <= MAX_REDIRECTS; redirects++) {
    const isTrusted = url.host === trustedHost
    if (!isTrusted && (!isPublicPage(url.href) || (url.protocol !== 'https:' && !plain))) return undefined
    // Looking up a name can take long, and can't be canceled.
    const addresses = await untilAborted(resolveHost(url.hostname.replace(/^\[|\]$/g, '')), signal)
    if (!addresses.length && !proxyOf(url.href)) return undefined
    if (!addresses.every(isTrusted ? isOtherComputer : isPublicAddress)) return undefined
    const answer = await fetch(url.href, { addresses, headers, signal })
    const next = sentOnTo(answer)
    if (next === undefined) return answer
    discardBody(answer)
    url = URL.parse(next, url.href)
  }
  return undefined
}

/** The target of a redirect. Sites write it in UTF-8, but headers are read byte by byte. */
export function sentOnTo({ headers, status }: Response): string | undefined {
  const location = status >= 300 && status < 400 ? headers.get('location') : null
  return location === null ? undefined : Buffer.from(location, 'latin1').toString()
}

/** The body of an answer, in chunks as they arrive. Stop reading to drop the rest. */
export const bodyChunksOf = (answer: Response): AsyncIterable<Uint8Array> => answer.body ?? (async function* () {})()

/** Closes an answer that won't be read. */
export function discardBody({ body }: Response): void {
  // The body may already have failed.
  body?.cancel().catch(() => {})
}

/** The internet as this computer reaches it. */
export const thisWeb: WebServices = {
  async fetch(url, { addresses, ...request }) {
    if (!addresses) return fetch(url, request)
    // A proxy looks up the name itself. Servers that are near are always reached at the addresses that were checked.
    if (proxyOf(url) && addresses.every(isPublicAddress)) return fetch(url, { ...request, redirect: 'manual' })
    const { Agent } = await import('undici')
    const agent = new Agent({ connect: { lookup: lookupOf(addresses) } })
    try {
      return await fetch(url, { ...request, redirect: 'manual', dispatcher: agent } as RequestInit)
    } finally {
      // Closes once the answer is read.
      void agent.close()
    }
  },
  async resolveHost(host) {
    try {
      return (await lookup(host, { all: true })).map(({ address }) => address)
    } catch (error) {
      // Behind a proxy, many networks look up only their own names.
      if (proxyOf(`https://${host}`) && isPublicPage(`https://${host}`)) return []
      throw error
    }
  },
}

const lookupOf =
  (addresses: readonly string[]): LookupFunction =>
  (_host, { all }, callback) => {
    const [first] = addresses
    if (all)
      callback(
        null,
        addresses.map((address) => ({ address, family: isIP(address) })),
      )
    else callback(null, first, isIP(first))
  }
