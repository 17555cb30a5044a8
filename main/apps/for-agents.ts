/*
 * Presents the workspace's apps to agents in two forms: a listing that sessions get, and per-app
 * answers for the cards that ask a person to connect something. Both combine an app's record with
 * its stored connection, read afresh on each call, and hold no state here. The connection is
 * judged together with the manifest's hash, so both must come from the same slug.
 */
import { ok } from '@tesselwick/shared/result.ts'
import type { SignInProgress } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { AskedApp, AskedApps } from '../agent-tools/asks/services.ts'
import type { AppsSource } from '../base/turns/setup-sources.ts'
import type { AppConnection } from '../base/apps-config.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import type { AppInfo } from '../../src/shared/apps/manifest.ts'
import { APP_COMMAND } from './command/words.ts'
import { accountOfConnection, webAddressOf } from './connections/app-account.ts'
import { describeConnection, isConnected, readConnection, recordConnection, settleConnection } from './connections/standing.ts'
import { getAppCatalog } from './directory/directory.ts'
import { appEventOf } from './guides/app-event.ts'
import { guidePlaceholdersLeft, isFirstGuide } from './guides/guides.ts'
import { appSiteFor } from './icons/app-site.ts'
import { appFingerprint } from './records/app-fingerprint.ts'
import { listApps, loadApp, loadSharedApp, readAppGuide } from './records/read-apps.ts'

/** What sessions are told about the workspace's apps when they start, and compare with later. */
export const appsForSessions: AppsSource = {
  async listApps() {
    const { apps, invalid } = await listApps()
    // The fingerprints are worked out concurrently. `Promise.all` below keeps the order of `apps`,
    // and a single rejection fails the whole listing.
    const told = apps.map(async ({ manifest, manifestHash, name, slug }) => {
      const connection = readConnection(slug)
      return {
        slug,
        name,
        type: manifest.type,
        ...(manifest.type === 'web' && { url: webAddressOf(slug, manifest) }),
        ...(manifest.account && { account: manifest.account }),
        fingerprint: await appFingerprint(slug),
        isConnected: isConnected(connection, manifestHash),
        standing: describeConnection(connection, manifestHash, { web: manifest.type === 'web' }),
      }
    })
    return { apps: await Promise.all(told), invalid }
  },
  catalogSlugs: async () => getAppCatalog().map(({ slug }) => slug),
  async readAppGuide(slug) {
    const [app, guide] = await Promise.all([loadSharedApp(slug), readAppGuide(slug)])
    // A guide that is still the first one is reported as null, like a missing guide. If the app
    // can't be loaded there is nothing to compare with, so the guide is returned as it stands.
    return app.ok && guide && isFirstGuide(app.value, guide) ? null : guide
  },
}

/** What the cards on which agents ask for apps need to know about them. */
export const appsForCards: AskedApps = {
  command: APP_COMMAND,
  maySignIn: () => getWorkspaceConfig().apps?.oauth !== undefined,
  async load(slug) {
    const loaded = await loadApp(slug)
    return loaded.ok ? ok(await askedApp(loaded.value)) : loaded
  },
  async guide(slug) {
    const guide = await readAppGuide(slug)
    // Only null means that there is no guide. An empty one still gives an object with its
    // placeholders.
    return guide === null ? undefined : { promptsLeft: guidePlaceholdersLeft(guide) }
  },
  async recordConnection(slug, status) {
    recordConnection(slug, { status })
  },
  decline: (slug) => settleConnection(slug, { status: 'declined' }),
  async progress(slug) {
    const loaded = await loadApp(slug)
    const connection = readConnection(slug)
    if (!loaded.ok || !connection) return undefined
    const { manifestHash, name } = loaded.value
    const standing = standingOf(connection, manifestHash)
    const account = accountOfConnection(slug)
    return { slug, name, standing, ...(account && { account }) }
  },
  eventOf(slug, event) {
    // Only a failure takes details from the stored connection. For other events, or without a
    // connection, both values are undefined and the spreads below leave their keys out.
    const { ended, error } = (event === 'failed' && readConnection(slug)) || {}
    return appEventOf(slug, { event, ...(error !== undefined && { detail: error }), ...(ended && { ended }) })
  },
}

/**
 * Asks `isConnected` first, since it also weighs the manifest's hash. What it rejects is "waiting"
 * unless the status is declined or failed, whatever else the status says.
 */
function standingOf(connection: AppConnection, manifestHash: string): SignInProgress[number]['standing'] {
  if (isConnected(connection, manifestHash)) return 'connected'
  return connection.status === 'declined' || connection.status === 'failed' ? connection.status : 'waiting'
}

async function askedApp({ manifest, manifestHash, name, slug }: AppInfo): Promise<AskedApp> {
  const site = appSiteFor(slug, manifest)
  // `manifestOfService` gives this runtime to servers that come with a Mac app. They get no
  // `runs`, and the module that describes launches is loaded only for other local servers.
  const isOwnServer = manifest.type === 'mcp-local' && manifest.runtime === 'bundled'
  return {
    slug,
    name,
    type: manifest.type,
    auth: manifest.type === 'web' ? 'none' : manifest.auth.kind,
    isConnected: isConnected(readConnection(slug), manifestHash),
    ...(site && { site }),
    ...(manifest.type === 'mcp-local' &&
      !isOwnServer && { runs: (await import('./local-servers/prepare.ts')).describeLocalLaunch(manifest) }),
    ...(manifest.type === 'web' && { url: manifest.signIn ?? manifest.url }),
  }
}
