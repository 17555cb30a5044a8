import { checkAppUrl } from '../../files/sites/check-app-url.ts'
import { fetchAtAnyPace } from './fetch-at-any-pace.ts'
import { removeKeys } from './headers.ts'
import { whyUnreached } from './why-unreached.ts'

const MAX_REDIRECTS = 5
const REDIRECTS = new Set([301, 302, 303, 307, 308])

/** There was no response: the computer is offline, the address is wrong, or no server is running there. */
export class UnreachableError extends Error {
  /** Tells the person how the network is in between, if it is. */
  why?: string | undefined
}

export type ProviderRequest = {
  body?: BodyInit | null
  headers: Headers
  method: string
  signal?: AbortSignal
  url: string
}

/**
 * Sends a request that contains a provider's key. Redirects are followed only for reads, and without the key if they lead to another
 * address, which may not be in the person's own network. A request with content fails instead, since that may go only to the provider that
 * the person chose.
 */
export async function sendToProvider({ body, headers, method, signal, url }: ProviderRequest): Promise<Response> {
  let address = URL.parse(url)
  if (!address || !isPlain(address)) throw new Error('This connection has no valid base URL')
  const carried = new Headers(headers)
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    const response: Response = await reach(address, { body, headers: carried, method, signal, redirect: 'manual', duplex: 'half' })
    const location = REDIRECTS.has(response.status) && response.headers.get('location')
    if (!location) return response
    await response.body?.cancel()
    const next: URL | null = URL.parse(location, address.href)
    const isRead = method === 'GET' || method === 'HEAD'
    if (!next || !isPlain(next) || !isRead || (next.origin !== address.origin && checkAppUrl(next, address))) {
      throw new Error(`${address.host} sent the request on to ${next?.host || 'another address'}. Check the connection's base URL.`)
    }
    if (next.origin !== address.origin) removeKeys(carried)
    address = next
  }
  throw new Error(`${address.host} sent the request on too often`)
}

/** Checked before `fetch` sees the address. `fetch` would quote the password in an error, and would also accept `data:` addresses. */
const isPlain = ({ password, protocol, username }: URL) => /^https?:$/.test(protocol) && !username && !password

async function reach(address: URL, init: RequestInit & { duplex: 'half' }): Promise<Response> {
  try {
    return await fetchAtAnyPace(address, init)
  } catch (error) {
    // The error itself says only "fetch failed".
    const { cause } = error as Error
    if (!(error instanceof TypeError) || !(cause instanceof Error)) throw error
    const unreachable = new UnreachableError(`Can't reach ${address.host}: ${cause.message || (cause as NodeJS.ErrnoException).code}`, {
      cause,
    })
    throw Object.assign(unreachable, { why: whyUnreached(address, cause) })
  }
}
