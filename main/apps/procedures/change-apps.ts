import type { AppSetUp } from '../../../src/shared/apps/listed-app.ts'
import { signsInDirectly, type AppManifest } from '../../../src/shared/apps/manifest.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { openedActionLog } from '../../diagnostics/activity/action-log.ts'
import { readConnection, recordConnection, requireAppsConfig, settleConnection } from '../connections/standing.ts'
import { getAppCatalog } from '../directory/directory.ts'
import { publicServiceOfApp } from '../directory/lookup.ts'
import { manifestOfService } from '../directory/service-manifest.ts'
import { guidePlaceholdersLeft, guideSkeleton } from '../guides/guides.ts'
import { localServerDir, removeServerDir } from '../local-servers/server-folder.ts'
import { appIconKey, appKey } from '../records/app-record.ts'
import { appsStore, subscribeApps, writeApps } from '../records/apps-store.ts'
import { listApps, loadApp, storedAppIn } from '../records/read-apps.ts'
import { writeApp } from '../records/write-apps.ts'
import { cancelSignInsOf } from '../sign-in/pending-flows.ts'
import { appChanged } from '../stores/app-changed.ts'
import { runAppTest } from '../checks/run-app-test.ts'

/** Sets up an app for a service in the directory. If one of its apps has already been connected, the new one is for another account. */
export async function setUpService(service: string): Promise<AppSetUp> {
  const entry = getAppCatalog().find(({ slug }) => slug === service)
  const manifest = entry && manifestOfService(entry)
  if (!entry || !manifest) return { kind: 'needs-agent' }
  const { apps, invalid } = await listApps()
  const ofService = apps.filter((app) => publicServiceOfApp(app.slug, app.manifest)?.slug === service)
  const unfinished = ofService.find((app) => !readConnection(app.slug)?.connectedAt && !app.manifest.account)
  if (unfinished) return { kind: 'set-up', slug: unfinished.slug }
  if (manifest.type === 'web' && !entry.accountHome && ofService.some((app) => app.manifest.type === 'web')) return { kind: 'only-one' }
  const taken = new Set([...apps, ...invalid].map(({ slug }) => slug))
  const slug = freeSlug(service, taken)
  const guide = await guideSkeleton(manifest, entry, slug)
  if (guidePlaceholdersLeft(guide).length) return { kind: 'needs-agent' }
  await writeApp({ slug, manifest, guide, name: entry.name })
  const missing = missingAtFirst(manifest)
  if (missing) recordConnection(slug, { status: missing })
  else {
    appChanged(slug)
    runAppTest(slug).catch(captureFor('apps'))
  }
  return { kind: 'set-up', slug }
}

function freeSlug(slug: string, taken: ReadonlySet<string>): string {
  for (let number = 1; ; number++) {
    const free = number === 1 ? slug : `${slug}-${number}`
    if (!taken.has(free)) return free
  }
}

/** What the person still has to provide. Undefined if the app can be tested at once. */
function missingAtFirst(manifest: AppManifest) {
  if (manifest.type === 'web' || signsInDirectly(manifest)) return 'needs-sign-in'
  if (manifest.type === 'mcp-local') return 'needs-approval'
  return manifest.auth.kind === 'none' ? undefined : 'needs-key'
}

const starting = new Map<string, AbortController>()

/** A signal that stops the start of an app's server when the person changes their mind. Two windows may have allowed the same server. */
export function serverStart(slug: string): AbortSignal {
  const start = starting.get(slug) ?? new AbortController()
  starting.set(slug, start)
  return start.signal
}

/** Otherwise a sign-in or server start in progress would connect the app again. */
function endConnecting(slug: string) {
  cancelSignInsOf(slug)
  starting.get(slug)?.abort()
  starting.delete(slug)
}

/** The person answered "Not now". */
export async function declineApp(slug: string): Promise<void> {
  endConnecting(slug)
  await settleConnection(slug, { status: 'declined' })
}

/** Removes the app's key, sign-in and connection from this computer. */
export async function disconnectApp(slug: string): Promise<void> {
  const wasConnected = readConnection(slug)?.status === 'connected'
  endConnecting(slug)
  requireAppsConfig().disconnect(slug)
  appChanged(slug)
  if (!wasConnected) return
  const app = await loadApp(slug)
  openedActionLog()?.record({ kind: 'app', name: app.ok ? app.value.name : slug, did: 'disconnected' })
}

/** Removes an app from the workspace, on all computers. Returns the folder with what its server stored here if no trash takes that. */
export async function removeApp(slug: string): Promise<{ kept?: string }> {
  await disconnectApp(slug)
  await writeApps(() => ({
    ops: [
      { t: 'del', key: appKey(slug) },
      { t: 'del', key: appIconKey(slug) },
    ],
    result: undefined,
  }))
  appChanged(slug)
  const kept = await removeServerDir(slug).catch((error: unknown) => {
    captureFor('apps')(error)
    return localServerDir(slug)
  })
  return kept === undefined ? {} : { kept }
}

/**
 * Also disconnects here what was removed on another computer. Otherwise, an agent that sets the app up again would find it connected.
 * Returns a function that stops this.
 */
export function followRemovals(): () => void {
  const look = () => void letGoOfRemoved().catch(captureFor('apps'))
  const following = subscribeApps(look)
  following.then(look, captureFor('apps'))
  return () => void following.then((stop) => stop()).catch(() => {}) // The subscription failed, which was reported.
}

async function letGoOfRemoved() {
  const store = await appsStore()
  for (const slug of Object.keys(requireAppsConfig().connections.list())) {
    if (!store.isDeleted(appKey(slug))) continue
    await disconnectApp(slug)
    await removeServerDir(slug)
  }
}

/** Returns whether the app exists. */
export async function renameApp(slug: string, name: string): Promise<boolean> {
  const isThere = await writeApps((store) => {
    const before = storedAppIn(store, slug)
    return { ops: before ? [{ t: 'set', key: appKey(slug), value: { ...before, name } }] : [], result: before !== undefined }
  })
  appChanged(slug)
  return isThere
}
