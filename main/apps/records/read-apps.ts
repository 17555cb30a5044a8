import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { SyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { AppSlugSchema, notAnAppId, type AppInfo } from '../../../src/shared/apps/manifest.ts'
import { compareNames } from '../../../src/shared/name-order.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { appFileOf, appKey, APP_PREFIX, manifestHash, StoredAppSchema, type ReadRecord, type StoredApp } from './app-record.ts'
import { appsStore } from './apps-store.ts'

/** Why an app can't be used. The message is for the agent. */
class AppError extends Error {
  override name = 'AppError'
  readonly reason: 'invalid-slug' | 'not-found' | 'invalid-manifest'
  constructor(reason: AppError['reason'], message: string) {
    super(message)
    this.reason = reason
  }
}
type InvalidApp = { slug: string; message: string }

/** The workspace's apps as this computer uses them, sorted by name, and the records that can't be read as apps. */
export async function listApps(): Promise<{ apps: AppInfo[]; invalid: InvalidApp[] }> {
  const apps: AppInfo[] = []
  const invalid: InvalidApp[] = []
  for (const [key, value] of (await appsStore()).entries(APP_PREFIX)) {
    const slug = key.slice(APP_PREFIX.length)
    const stored = StoredAppSchema.safeParse(value).data
    const read = stored && readAppRecord(slug, stored)
    if (!read) invalid.push({ slug, message: `"${slug}" has no name.` })
    else if (read.kind === 'invalid') invalid.push({ slug, message: read.message })
    else if (read.kind === 'app') apps.push(asUsedHere(infoOf(stored.name, read.app)))
  }
  const bySlug = (one: { slug: string }, other: { slug: string }) => (one.slug < other.slug ? -1 : 1)
  return {
    apps: apps.toSorted((one, other) => compareNames(one.name, other.name) || bySlug(one, other)),
    invalid: invalid.toSorted(bySlug),
  }
}

/** An app as this computer uses it. */
export async function loadApp(slug: string): Promise<Result<AppInfo, AppError>> {
  const app = await loadSharedApp(slug)
  return app.ok ? ok(asUsedHere(app.value)) : app
}

/** An app as it is set up for all computers. Its guide is about this setup. */
export const loadSharedApp = async (slug: string): Promise<Result<AppInfo, AppError>> => readAppFrom(await appsStore(), slug)

function asUsedHere(app: AppInfo): AppInfo {
  const web = getWorkspaceConfig().apps?.connections.get(app.slug)?.webHere
  if (!web) return app
  const { account } = app.manifest
  const manifest: AppInfo['manifest'] = { type: 'web', ...web, ...(account && { account }) }
  return { ...app, manifest, manifestHash: manifestHash(manifest) }
}

/** The guide that the agent reads before it uses the app. Null if there is none. */
export const readAppGuide = async (slug: string): Promise<string | null> => storedAppIn(await appsStore(), slug)?.guide || null

/** The manifest's fields and any that only a later build knows. Null if there is no such app. */
export const readAppSetup = async (slug: string): Promise<StoredApp['setup'] | null> => storedAppIn(await appsStore(), slug)?.setup ?? null

type Readable = Pick<SyncedStore, 'get'>

export function readAppFrom(store: Readable, slug: string): Result<AppInfo, AppError> {
  if (!AppSlugSchema.safeParse(slug).success) return fail(new AppError('invalid-slug', notAnAppId(slug)))
  const stored = storedAppIn(store, slug)
  if (!stored) return fail(new AppError('not-found', `No app is "${slug}". \`tesselwick app list\` lists the apps set up here.`))
  const read = readAppRecord(slug, stored)
  if (read.kind === 'app') return ok(infoOf(stored.name, read.app))
  return fail(new AppError('invalid-manifest', read.kind === 'invalid' ? read.message : `"${slug}" is not an app.`))
}

/** What is stored of an app, whether or not its setup is valid. */
export const storedAppIn = (store: Readable, slug: string): StoredApp | undefined => StoredAppSchema.safeParse(store.get(appKey(slug))).data

export const readAppRecord = (slug: string, { guide, setup }: Pick<StoredApp, 'guide' | 'setup'>): ReadRecord =>
  appFileOf({ ...setup, id: slug }, guide)

const infoOf = (name: string, { id, manifest }: { id: string; manifest: AppInfo['manifest'] }): AppInfo => ({
  slug: id,
  name,
  manifest,
  manifestHash: manifestHash(manifest),
})
