import { lookup } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { isOtherComputer, isPublicAddress, isPublicPage } from './public-addresses.ts'

/** How the internet is reached. */
export type WebServices = {
  /** Asks an address without cookies. Given `addresses`, it connects to one of these and to nothing else, and follows no redirect. */
  fetch: (url: string, request: WebRequest) => Promise<Response>
  /** The numbers that a host's name stands for; a number stands for itself. */
  resolveHost: (host: string) => Promise<string[]>
}
type WebRequest = { addresses?: readonly string[]; headers?: Record<string, string>; signal: AbortSignal }

type Asked = {
  headers: Record<string, string>
  signal: AbortSignal
  /** Whether a site may be asked without encryption. */
  plain?: boolean
  /** The host, with its port, of a site that the person has opened: it may lie in their own network, though not on this computer. */
  trustedHost?: string
}

const MAX_REDIRECTS = 5

/**
 * Asks a site for something and follows where it sends on, as long as every step leads to the internet: the numbers that a name stands
 * for are judged, and then connected to, so that no name can stand for another computer a moment later.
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
    // A name's numbers can be long in coming, and nothing ends that.
    const addresses = await untilAborted(resolveHost(url.hostname.replace(/^\[|\]$/g, '')), signal)
    if (!addresses.length || !addresses.every(isTrusted ? isOtherComputer : isPublicAddress)) return undefined
    const answer = await fetch(url.href, { addresses, headers, signal })
    const next = sentOnTo(answer)
    if (next === undefined) return answer
    letGo(answer)
    url = URL.parse(next, url.href)
  }
  return undefined
}

/** Where an answer sends whoever asked. Sites write it in UTF-8, and headers are read byte by byte. */
export function sentOnTo({ headers, status }: Response): string | undefined {
  const location = status >= 300 && status < 400 ? headers.get('location') : null
  return location === null ? undefined : Buffer.from(location, 'latin1').toString()
}

/** The text or bytes of an answer as they come. Whoever stops reading lets the rest go. */
export const bodyOf = (answer: Response): AsyncIterable<Uint8Array> => answer.body ?? (async function* () {})()

/** Ends an answer that is not read. */
export function letGo({ body }: Response): void {
  // It may have failed by itself.
  body?.cancel().catch(() => {})
}

/** The internet as this computer reaches it. */
export const thisWeb: WebServices = {
  async fetch(url, { addresses, ...request }) {
    if (!addresses) return fetch(url, request)
    const { Agent } = await import('undici')
    const agent = new Agent({ connect: { lookup: lookupOf(addresses) } })
    try {
      return await fetch(url, { ...request, redirect: 'manual', dispatcher: agent } as RequestInit)
    } finally {
      // Once the answer is read.
      void agent.close()
    }
  },
  resolveHost: async (host) => (await lookup(host, { all: true })).map(({ address }) => address),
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
