import { isRecord } from '@tesselwick/shared/is-record.ts'

const CHECK_TIMEOUT_MS = 10_000
const NPM = 'https://registry.npmjs.org'
const PYPI = 'https://pypi.org/pypi'

/** The library is large, so load it only when a server is first asked. */
async function fetchNamedBy(server: URL, url: string | URL, init: RequestInit): Promise<Response> {
  const mcp = await import('../../mcp/fetch.ts')
  return mcp.fetchNamedBy(server)(url, init)
}

/** Whether the registry has a package. Agents sometimes make up names. */
export async function packageExists(
  name: string,
  runtime: 'node' | 'python',
  ask: typeof fetch = fetch,
): Promise<'exists' | 'missing' | 'unknown'> {
  const address = runtime === 'node' ? `${NPM}/${name.replace('/', '%2F')}` : `${PYPI}/${encodeURIComponent(name)}/json`
  try {
    const answer = await ask(address, { headers: { accept: 'application/json' }, signal: AbortSignal.timeout(CHECK_TIMEOUT_MS) })
    await answer.body?.cancel()
    return answer.ok ? 'exists' : answer.status === 404 ? 'missing' : 'unknown'
  } catch {
    return 'unknown'
  }
}

const INITIALIZE = JSON.stringify({
  id: 1,
  jsonrpc: '2.0',
  method: 'initialize',
  params: { capabilities: {}, clientInfo: { name: 'tesselwick-preflight', version: '0' }, protocolVersion: '2025-06-18' },
})

/** Whether a hosted server lets clients register themselves. A card can run no other kind of sign-in. */
export async function mcpSignInSupport(server: string): Promise<'open' | 'registers' | 'needs-client' | 'unknown'> {
  const url = URL.parse(server)
  if (!url) return 'unknown'
  let answer: Response
  try {
    answer = await fetchNamedBy(url, url, {
      method: 'POST',
      body: INITIALIZE,
      headers: { accept: 'application/json, text/event-stream', 'content-type': 'application/json' },
      redirect: 'manual',
      signal: AbortSignal.timeout(CHECK_TIMEOUT_MS),
    })
    await answer.body?.cancel()
  } catch {
    return 'unknown'
  }
  if (answer.ok) return 'open'
  if (answer.status !== 401) return 'unknown'
  const named = /resource_metadata="([^"]+)"/.exec(answer.headers.get('www-authenticate') ?? '')?.[1]
  const resource = await getJson(named ?? `${url.origin}/.well-known/oauth-protected-resource${url.pathname.replace(/\/$/, '')}`, url)
  const issuers = resource?.authorization_servers
  const issuer = Array.isArray(issuers) && typeof issuers[0] === 'string' ? issuers[0] : url.origin
  const metadata = await authorizationServerMetadata(issuer, url)
  if (!metadata) return 'unknown'
  return typeof metadata.registration_endpoint === 'string' ? 'registers' : 'needs-client'
}

async function authorizationServerMetadata(issuer: string, namedBy: URL): Promise<Record<string, unknown> | undefined> {
  const url = URL.parse(issuer)
  if (!url) return undefined
  const path = url.pathname.replace(/\/$/, '')
  const places = [
    `${url.origin}/.well-known/oauth-authorization-server${path}`,
    `${url.origin}/.well-known/openid-configuration${path}`,
    `${url.origin}${path}/.well-known/openid-configuration`,
  ]
  for (const place of places) {
    const metadata = await getJson(place, namedBy)
    if (typeof metadata?.authorization_endpoint === 'string') return metadata
  }
  return undefined
}

/**
 * Fetches JSON from an address that a server names. The address may not lead into the person's own network, unless the server is there
 * itself.
 */
async function getJson(address: string, namedBy: URL): Promise<Record<string, unknown> | undefined> {
  try {
    const answer = await fetchNamedBy(namedBy, address, {
      headers: { accept: 'application/json' },
      redirect: 'manual',
      signal: AbortSignal.timeout(CHECK_TIMEOUT_MS),
    })
    if (!answer.ok) {
      await answer.body?.cancel()
      return undefined
    }
    const value: unknown = await answer.json()
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}
