import type { AppManifest, AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { getAppCatalog } from './directory.ts'
import { serviceHomePage, type AppCatalogEntry, type CatalogInterface } from './entry.ts'

/** The service that an app is for, whatever the app's name is. Two accounts of one service both find it. */
export function catalogEntryForApp(slug: string, manifest: AppManifest): AppCatalogEntry | undefined {
  const catalog = getAppCatalog()
  const named = (name: string | undefined) => catalog.find((entry) => entry.slug === name)
  return (
    named(manifest.service) ??
    named(slug) ??
    (manifest.type === 'mcp' ? catalog.find((entry) => mcpInterfaceOf(entry, manifest.url)) : undefined) ??
    (manifest.type === 'web' ? catalogEntryAt(manifest.url) : undefined)
  )
}

/**
 * The same, if the app is on one of the service's own hosts. Only there do the directory's pages and accounts apply: the person may also run
 * such a service on a host of their own.
 */
export function publicServiceOfApp(slug: string, manifest: AppManifest): AppCatalogEntry | undefined {
  const entry = catalogEntryForApp(slug, manifest)
  return entry && (manifest.type === 'mcp-local' || isOnServiceHost(entry, manifest.url)) ? entry : undefined
}

export function isOnServiceHost({ domain, home, interfaces }: AppCatalogEntry, address: string): boolean {
  const hostOf = (page = '') => URL.parse(page)?.hostname
  const host = hostOf(address)
  if (!host) return false
  const own = domain.toLowerCase()
  return (
    host === own || host.endsWith(`.${own}`) || [home, ...interfaces.map(({ endpoint }) => endpoint)].some((page) => hostOf(page) === host)
  )
}

/** The service whose signed-in pages an address belongs to. */
export function catalogEntryAt(address: string): AppCatalogEntry | undefined {
  const url = URL.parse(address)
  if (!url) return undefined
  const at = partsOf(url)
  const homes = getAppCatalog().flatMap((entry) => {
    const home = URL.parse(serviceHomePage(entry))
    return home ? [{ entry, host: home.host, parts: partsOf(home) }] : []
  })
  // Several products can share a host: the one with the longest matching path wins.
  const [nearest] = homes
    .filter(({ host, parts }) => host === url.host && parts.every((part, index) => part === at[index]))
    .toSorted((one, other) => other.parts.length - one.parts.length)
  if (nearest) return nearest.entry
  const onHost = homes.filter(({ entry, host }) => host === url.host || entry.domain === url.host)
  return onHost.length === 1 ? onHost[0]?.entry : undefined
}

const partsOf = ({ pathname }: URL) => pathname.split('/').filter(Boolean)

type RegisteredClient = Pick<CatalogInterface, 'authorizationParams' | 'scope' | 'tokenExchange'> & {
  clientId: string
  /** The directory's slug, which names the route over which a sign-in returns. */
  service: string
}

/** The sign-in client registered with an MCP server. It is used for exactly that address and no other. */
export function catalogRegisteredClient(endpoint: string): RegisteredClient | undefined {
  for (const entry of getAppCatalog()) {
    const found = mcpInterfaceOf(entry, endpoint, hasOwnClient)
    if (found?.clientId === undefined) continue
    const { authorizationParams, clientId, scope, tokenExchange } = found
    return { authorizationParams, clientId, scope, service: entry.slug, tokenExchange }
  }
  return undefined
}

export type ApiSignInClient = Pick<CatalogInterface, 'authorizationParams' | 'scope'> & {
  authorizationEndpoint: string
  clientId: string
  service: string
}

/**
 * The client with which an API app signs in. Products behind one address each ask for their own permissions, so the service matters too.
 */
export function catalogApiSignInClient(slug: string, manifest: AppManifestOf<'api'>): ApiSignInClient | undefined {
  const entry = catalogEntryForApp(slug, manifest)
  const found = entry?.interfaces.find((way) => signsInToApi(way) && way.endpoint && sameEndpoint(way.endpoint, manifest.url))
  if (!entry || found?.clientId === undefined || found.authorizationEndpoint === undefined) return undefined
  const { authorizationEndpoint, authorizationParams, clientId, scope } = found
  return {
    authorizationEndpoint,
    clientId,
    service: entry.slug,
    ...(authorizationParams && { authorizationParams }),
    ...(scope && { scope }),
  }
}

export const hasOwnClient = ({ auth, clientId }: CatalogInterface): boolean => auth === 'oauth-client' && clientId !== undefined

/** Whether the app has everything that it needs to sign in to this API. */
export const signsInToApi = (way: CatalogInterface): boolean =>
  way.format !== 'mcp' && hasOwnClient(way) && way.authorizationEndpoint !== undefined

const mcpInterfaceOf = ({ interfaces }: AppCatalogEntry, endpoint: string, fits: (way: CatalogInterface) => boolean = () => true) =>
  interfaces.find((way) => way.format === 'mcp' && way.endpoint !== undefined && sameEndpoint(way.endpoint, endpoint) && fits(way))

/** Whether two addresses are the same, apart from a slash at the end. */
export function sameEndpoint(one: string, other: string): boolean {
  const [first, second] = [one, other].map((address) => {
    const url = URL.parse(address)
    return url && `${url.origin}${url.pathname.replace(/\/+$/, '')}${url.search}`
  })
  return Boolean(first) && first === second
}
