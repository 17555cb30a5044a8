/*
 * Joins each app's record with this computer's connection, credential and sign-in state, and with
 * the directory's entry for its service. `listedApps` turns the records into rows side by side;
 * `listedApp` fills the fields common to the types and adds those from `reachOf` that depend on
 * the manifest's type. Optional fields are spread in when they have a value, so windows must read
 * a missing key as "none". The credential's value stays out of the row, which says just whether
 * there is one.
 */
import type { ListedApp, ListedApps, ListedConnection } from '../../../src/shared/apps/listed-app.ts'
import type { AppInfo, AppManifest } from '../../../src/shared/apps/manifest.ts'
import type { AppConnection } from '../../base/apps-config.ts'
import { accountOfConnection, webAddressOf } from '../connections/app-account.ts'
import { credentialOrigin, whyAppIsLocked, withoutVersion } from '../connections/credentials.ts'
import { isConnected, readConnection, requireAppsConfig } from '../connections/standing.ts'
import { publicServiceOfApp, sameEndpoint } from '../directory/lookup.ts'
import { signInSites } from '../../files/sites/sign-in-sites.ts'
import { isGuideOpen } from '../guides/guides.ts'
import { iconFor } from '../icons/app-icons.ts'
import { appSiteFor, webInsteadUrl } from '../icons/app-site.ts'
import { listApps, readAppGuide } from '../records/read-apps.ts'
import { signInTurn } from '../sign-in/pending-flows.ts'

/** The workspace's apps for windows, with the state of each on this computer. */
export async function listedApps(): Promise<ListedApps> {
  const { apps, invalid } = await listApps()
  // Rows keep the order of `apps`. One row that rejects makes the whole list reject.
  return { apps: await Promise.all(apps.map(listedApp)), invalid }
}

async function listedApp(app: AppInfo): Promise<ListedApp> {
  const { manifest, manifestHash, name, slug } = app
  const connection = readConnection(slug)
  const { getCredential, whyLocked } = requireAppsConfig()
  const locked = whyAppIsLocked(manifest)
  // The name in the manifest wins; the account noted with the connection is the fallback.
  const account = manifest.account ?? accountOfConnection(slug)
  const home = manifest.type === 'web' ? webAddressOf(slug, manifest) : webInsteadUrl(slug, manifest)
  const service = publicServiceOfApp(slug, manifest)?.slug
  const site = appSiteFor(slug, manifest)
  // `stale` is worked out here and not stored: the connection still says `connected`, but its hash
  // no longer fits the manifest. The guide is read just for apps connected with their current
  // manifest, since `&&` stops before the `await` otherwise.
  return {
    ...(account && { account }),
    ...(connection && { connection: shownConnection(connection) }),
    credentialOrigin: credentialOrigin(manifest),
    hasCredential: !whyLocked() && getCredential(slug) !== undefined,
    ...(home && { home }),
    ...(await iconFor(app)),
    ...(locked && { locked }),
    name,
    ...(isConnected(connection, manifestHash) && isGuideOpen(manifest, (await readAppGuide(slug)) ?? '') && { needsGuide: true }),
    ...(service && { service }),
    signInTurn: signInTurn(slug),
    ...(site && { site }),
    slug,
    ...(connection && {
      status: connection.status === 'connected' && !isConnected(connection, manifestHash) ? 'stale' : connection.status,
    }),
    ...(await reachOf(slug, manifest)),
  }
}

/**
 * Removes these three fields and passes on the rest, so a field added to `AppConnection` reaches
 * windows unless it is taken out here too.
 */
const shownConnection = ({
  approvedManifestHash: _approved,
  error: _forAgents,
  manifestHash: _tested,
  ...shown
}: AppConnection): ListedConnection => shown

async function reachOf(slug: string, manifest: AppManifest) {
  if (manifest.type === 'web') {
    const { signIn = webAddressOf(slug, manifest), type, url } = manifest
    const opensByAccount = publicServiceOfApp(slug, manifest)?.accountHome !== undefined
    return { type, endpoint: url, opensByAccount, signIn, signInSites: signInSites([url, signIn]) }
  }
  const keyPage = keyPageOf(slug, manifest)
  const help = keyPage ? { keyPage } : {}
  if (manifest.type !== 'mcp-local') return { type: manifest.type, authKind: manifest.auth.kind, endpoint: manifest.url, ...help }
  // Loaded on demand, so a list without local servers doesn't need this module.
  const { describeLocalLaunch } = await import('../local-servers/prepare.ts')
  return {
    type: manifest.type,
    authKind: manifest.auth.kind,
    bundled: manifest.runtime === 'bundled',
    endpoint: manifest.package,
    runs: describeLocalLaunch(manifest),
    ...help,
  }
}

/** The page where the directory says that a person gets the key for this app. */
function keyPageOf(slug: string, manifest: Exclude<AppManifest, { type: 'web' }>): string | undefined {
  // With these two kinds there is no key for a person to fetch.
  if (manifest.auth.kind === 'none' || manifest.auth.kind === 'oauth') return undefined
  const entry = publicServiceOfApp(slug, manifest)
  // A local server has no address to compare, so its package must match the directory's, whatever
  // the version. Another package gets no key page.
  if (manifest.type === 'mcp-local') {
    const server = entry?.localServer
    return server && withoutVersion(server.package) === withoutVersion(manifest.package) ? server.keyPage : undefined
  }
  // The address must match as well, so an app that points elsewhere isn't given this service's key
  // page.
  return entry?.interfaces.find((way) => way.keyPage && way.endpoint !== undefined && sameEndpoint(way.endpoint, manifest.url))?.keyPage
}
