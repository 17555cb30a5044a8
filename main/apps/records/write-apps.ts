import { foldCase } from '@tesselwick/shared/folder-names.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import type { SyncedOp } from '@tesselwick/workspace/lib/synced/synced-lines.ts'
import type { SyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { AppManifestSchema, AppSlugSchema, MANIFEST_FIELDS, type AppManifest } from '../../../src/shared/apps/manifest.ts'
import { appIconKey, appKey, APP_PREFIX, StoredAppSchema, type AppRecord, type StoredApp } from './app-record.ts'
import { writeApps } from './apps-store.ts'
import { readAppFrom, readAppRecord, storedAppIn } from './read-apps.ts'

type NewApp = {
  slug: string
  /** The name for a new app, unless another one has it. */
  name: string
  guide: string
  manifest: AppManifest
  /** Replaces the guide even if the app already has one. */
  replacesGuide?: boolean
}

/** Sets up an app, or changes how an existing one is reached. Returns the app's name. */
export function writeApp({ guide, manifest: wanted, name: proposed, replacesGuide = false, slug }: NewApp): Promise<string> {
  return writeApps((store) => {
    const before = storedAppIn(store, slug)
    const name = before?.name ?? unusedAppName(proposed, namesOfOthers(store.entries(APP_PREFIX), slug))
    const kept = replacesGuide ? '' : before?.guide
    const record = {
      id: AppSlugSchema.parse(slug),
      guide: (kept || guide).trim(),
      manifest: AppManifestSchema.parse(wanted),
      others: Object.fromEntries(Object.entries(before?.setup ?? {}).filter(([field]) => !MANIFEST_FIELDS.has(field))),
    }
    // A removed app with the same slug may have left its icon.
    const ops: SyncedOp[] = before ? [] : [{ t: 'del', key: appIconKey(slug) }]
    return { ops: [...ops, setOp(before ?? { name, guide: '', setup: {} }, record)], result: name }
  })
}

export function writeAppGuide(slug: string, guide: string): Promise<void> {
  return writeApps((store) => {
    const before = storedAppIn(store, slug)
    if (!before) throw new Error(`No app is "${slug}", so there is no guide to write.`)
    return { ops: [{ t: 'set', key: appKey(slug), value: { ...before, guide: guide.trim() } }], result: undefined }
  })
}

/** Replaces the app's whole setup: fields that are left out are removed. */
export function writeAppSetup(slug: string, setup: Readonly<Record<string, unknown>>): Promise<AppManifest> {
  return writeApps((store) => {
    const before = storedAppIn(store, slug)
    if (!before) throw new Error(`No app is "${slug}", so there is no setup to write.`)
    const read = readAppRecord(slug, { guide: before.guide, setup })
    if (read.kind !== 'app') throw new Error(read.kind === 'invalid' ? read.message : 'the setup names no app.')
    return { ops: [setOp(before, read.app)], result: read.app.manifest }
  })
}

/** Sets or clears the person's own name for the app's account. */
export function setAppAccount(slug: string, account?: string): Promise<AppManifest> {
  return writeApps((store) => {
    const { account: _, ...manifest } = unwrap(readAppFrom(store, slug)).manifest
    return withManifest(store, slug, account ? { ...manifest, account } : manifest)
  })
}

function withManifest(store: Pick<SyncedStore, 'get'>, slug: string, wanted: AppManifest) {
  const before = storedAppIn(store, slug)
  const read = before && readAppRecord(slug, before)
  if (!before || read?.kind !== 'app') throw new Error(`"${slug}" is not an app.`)
  const manifest = AppManifestSchema.parse(wanted)
  return { ops: [setOp(before, { ...read.app, manifest })], result: manifest }
}

/** The write for an app's record. Fields that this build doesn't know are kept. */
const setOp = (before: StoredApp, { guide, id, manifest, others }: AppRecord): SyncedOp => ({
  t: 'set',
  key: appKey(id),
  value: { ...before, guide, setup: { ...others, ...manifest } },
})

/** The name, with a number added if another app has it, as for a second account of a service. */
export function unusedAppName(name: string, taken: readonly string[]): string {
  const keys = new Set(taken.map(foldCase))
  for (let number = 1; ; number++) {
    const free = number === 1 ? name : `${name} ${number}`
    if (!keys.has(foldCase(free))) return free
  }
}

const namesOfOthers = (apps: ReadonlyMap<string, unknown>, slug: string) =>
  Array.from(apps, ([key, value]) => (key === appKey(slug) ? [] : [StoredAppSchema.safeParse(value).data?.name ?? ''])).flat()
