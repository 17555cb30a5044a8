import { lstatSync, renameSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { workspaceLayout, WORKSPACE_DATA_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { SyncedOp } from '@tesselwick/workspace/lib/synced/synced-lines.ts'
import type { SyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { splitFrontMatter } from '@tesselwick/shared/front-matter.ts'
import { parse } from 'yaml'
import { AppSlugSchema, notAnAppId, type AppManifest } from '../../src/shared/apps/manifest.ts'
import { checkAppIcon } from '../apps/icons/check-app-icon.ts'
import { appFileOf, appIconKey, appKey, APP_PREFIX, manifestHash, StoredAppSchema } from '../apps/records/app-record.ts'
import { appsStore } from '../apps/records/apps-store.ts'
import { unusedAppName } from '../apps/records/write-apps.ts'
import type { AppsConfig } from '../base/apps-config.ts'
import { freeEntryName, readDirs, readEntries, readFiles } from './entries.ts'
import type { UpgradeFacts } from './facts.ts'
import { APP_FILE_NAME, APPS_FOLDER_NAME, GUIDE_FILE_NAME, MANIFEST_FILE_NAME } from './old-names.ts'
import { textIn } from './read-now.ts'
import { emptyReport, whyLeft, type UpgradeReport } from './report.ts'

export type AppFolders = Pick<UpgradeFacts, 'deviceId' | 'old' | 'rootDir' | 'trash'> & {
  connections: Pick<AppsConfig['connections'], 'get' | 'set'>
}
type Fields = Record<string, unknown>

/**
 * Imports apps that earlier versions kept as folders into the workspace's store of apps. Their files then go to the trash, and so do their
 * folders if nothing else is in them.
 */
export async function moveAppFoldersToStore({ connections, deviceId, old, rootDir, trash }: AppFolders): Promise<UpgradeReport> {
  const report = emptyReport()
  const { dataDir, devicesDir } = workspaceLayout(rootDir)
  const hidden = path.join(dataDir, WORKSPACE_DATA_ENTRIES.apps)
  const shown = path.join(rootDir, APPS_FOLDER_NAME)
  const folders = [hidden, shown].filter((dir) => readEntries(path.dirname(dir)).includes(path.basename(dir)))
  if (!folders.some((dir) => readEntries(dir).length)) return report
  const store = await appsStore({ device: DeviceIdSchema.parse(deviceId), devicesDir })
  for (const dir of folders) {
    /** The files of each imported app, by its folder. */
    const taken = new Map<string, readonly string[]>()
    const newest = new Map<string, { app: AppFolder; place: string }>()
    const older: { app: AppFolder; place: string }[] = []
    let isLeft = false
    const leave = (where: string, error: unknown) => {
      isLeft = true
      report.left.push({ where, reason: whyLeft(error) })
    }
    for (const folder of readDirs(dir)) {
      const place = path.join(dir, folder)
      if (dir === shown && !old.includes(place)) continue
      try {
        const app = readAppFolder({ dir, folder, store })
        if (!app) continue
        await store.apply(app.ops)
        if (app.approvedAs !== undefined && app.hash) restampConnection({ connections, now: app.hash, slug: app.slug, was: app.approvedAs })
        report.done.push(`took in ${place} as ${app.slug}`)
        taken.set(folder, app.files)
        // The store keeps the newest of several apps with the same id.
        const [now, before] = [{ app, place }, newest.get(app.slug)]
        const isNewer = !before || app.at >= before.app.at
        if (isNewer) newest.set(app.slug, now)
        if (before) older.push(isNewer ? before : now)
      } catch (error) {
        leave(place, error)
      }
    }
    // Do this while the newer ones are still there, or an interrupted launch would leave an older one that looks like the only one.
    for (const { app, place } of dir === shown ? older : []) {
      const guide = newest.get(app.slug)?.app.guide
      if (!app.guide || (guide && app.guide.bytes.equals(guide.bytes))) continue
      taken.delete(path.basename(place))
      try {
        report.done.push(`kept the older guide of ${app.slug} as ${await keepOlderGuide(place, app.files, trash)}`)
      } catch (error) {
        leave(place, error)
      }
    }
    const holdsOnly = (place: string, names: readonly string[]) =>
      readEntries(place).every((name) => names.includes(name) || isFileManagerRecord(name))
    const whole = Array.from(taken).flatMap(([folder, files]) => (holdsOnly(path.join(dir, folder), files) ? [folder] : []))
    // Move the folder as a whole, because the next launch couldn't tell who owns an empty folder. Anything else that the person keeps there
    // stays.
    const isWhole = dir === shown ? holdsOnly(dir, whole) : !isLeft
    const inShown = () =>
      Array.from(taken, ([folder, files]) =>
        whole.includes(folder) ? [path.join(dir, folder)] : files.map((name) => path.join(dir, folder, name)),
      )
    for (const places of isWhole ? [[dir]] : dir === shown ? inShown() : []) {
      for (const place of places) {
        try {
          await trash(place)
        } catch (error) {
          leave(place, error)
          // Stop here: without the previous file, the next one could be mistaken for another app.
          break
        }
      }
      if (isWhole && !isLeft) report.done.push(`sent ${dir} to the Trash`)
    }
  }
  return report
}

/** The name for the guide of an app whose id a newer one has too. No launch takes it for an app. */
const OLDER_GUIDE = 'APP (older).md'

/** Leaves only the guide of an app's files, and returns its new path. */
async function keepOlderGuide(place: string, files: readonly string[], trash: AppFolders['trash']): Promise<string> {
  const kept = path.join(place, freeEntryName(place, OLDER_GUIDE))
  for (const name of files) {
    if (name === APP_FILE_NAME || (name === GUIDE_FILE_NAME && !files.includes(APP_FILE_NAME))) renameSync(path.join(place, name), kept)
    else await trash(path.join(place, name))
  }
  return kept
}

type AppFolder = {
  slug: string
  /** When it was last changed. */
  at: number
  guide: { bytes: Buffer } | undefined
  ops: SyncedOp[]
  /**
   * The files from which the app was read, in the order in which they may be deleted. If a launch is interrupted, the next one then finds
   * either the same app or none.
   */
  files: string[]
  /** The hash of the app as this version reads it. Empty if it can't be read. */
  hash: string
  /** The hash of the record that an earlier version had for the same app, so that its approvals remain valid. */
  approvedAs?: string
}
type InStore = Pick<SyncedStore, 'entries'>

/** Reads the app in a folder, or returns nothing if there is none. Throws if the app can't be read. */
function readAppFolder({ dir, folder, store }: { dir: string; folder: string; store: InStore }): AppFolder | undefined {
  const place = path.join(dir, folder)
  const written = readOwnFile(place, APP_FILE_NAME)
  const front = written && frontMatterOf(textIn(written.bytes))
  const record = betaRecord(place)
  if (front && 'broken' in front) throw new Error(front.broken)
  const id = typeof front?.setup.id === 'string' ? front.setup.id.trim() : ''
  if (!front || !written || !id) return record && readBetaApp(place, record, store)

  if (!AppSlugSchema.safeParse(id).success) throw new Error(notAnAppId(id))
  const { id: _, ...setup } = front.setup
  const read = appFileOf(front.setup, front.guide, APP_FILE_NAME)
  const hash = read.kind === 'app' ? manifestHash(read.app.manifest) : ''
  // The two files may describe different apps. An approval for one must not apply to the other.
  const before = record && appFileOf({ ...record.setup, id }, '', MANIFEST_FILE_NAME)
  const isSame = before?.kind === 'app' && manifestHash(before.app.manifest) === hash
  const at = written.at
  const icon = iconIn(place)
  const value = { guide: front.guide.trim(), name: folder.normalize('NFC'), setup }
  return {
    slug: id,
    at,
    guide: written,
    hash,
    ops: [{ t: 'set', key: appKey(id), value, at }, ...iconOps(icon, id, at)],
    files: [...(record ? [MANIFEST_FILE_NAME] : []), APP_FILE_NAME, ...(record ? guideIn(place) : []), ...(icon ? [icon.foundAs] : [])],
    ...(record && isSame && { approvedAs: record.hash }),
  }
}

type BetaRecord = { at: number; hash: string; name: string; setup: Fields }

/** Returns the setup with this version's field names. */
function betaRecord(place: string): BetaRecord | undefined {
  const file = readOwnFile(place, MANIFEST_FILE_NAME)
  if (!file) return undefined
  const read = readJsonRecordSync(path.join(place, MANIFEST_FILE_NAME))
  if (read.kind !== 'read') throw new Error(`${MANIFEST_FILE_NAME} can't be read`)
  const { baseUrl, id: _, name, ...setup } = read.record
  return {
    at: file.at,
    hash: manifestHash(read.record as unknown as AppManifest),
    name: typeof name === 'string' ? name.trim() : '',
    setup: baseUrl === undefined ? setup : { ...setup, url: baseUrl },
  }
}

function readBetaApp(place: string, { at, hash, name, setup }: BetaRecord, store: InStore): AppFolder {
  const folder = path.basename(place)
  const written = readOwnFile(place, GUIDE_FILE_NAME)
  const guide = written ? textIn(written.bytes) : ''
  const read = appFileOf({ ...setup, id: folder }, guide, MANIFEST_FILE_NAME)
  if (read.kind !== 'app') throw new Error(read.kind === 'invalid' ? read.message : `${MANIFEST_FILE_NAME} names no app`)
  const { id: slug, manifest, others } = read.app
  const taken = Array.from(store.entries(APP_PREFIX)).flatMap(([key, value]) =>
    key === appKey(slug) ? [] : [StoredAppSchema.safeParse(value).data?.name ?? ''],
  )
  const icon = iconIn(place)
  const value = { guide: read.app.guide, name: unusedAppName(name || folder, taken), setup: { ...others, ...manifest } }
  return {
    slug,
    at,
    guide: written,
    hash: manifestHash(manifest),
    ops: [{ t: 'set', key: appKey(slug), value, at }, ...iconOps(icon, slug, at)],
    files: [MANIFEST_FILE_NAME, ...guideIn(place), ...(icon ? [icon.foundAs] : [])],
    approvedAs: hash,
  }
}

/** The guide that a beta kept beside the app's setup. */
const guideIn = (place: string) => readFiles(place).filter((name) => name === GUIDE_FILE_NAME)

type Icon = { foundAs: string; value: { fileName: string; data: string } }

function iconIn(place: string): Icon | undefined {
  for (const fileName of ['icon.png', 'icon.svg']) {
    const file = readOwnFile(place, fileName)
    const checked = file && checkAppIcon(file.bytes)
    if (checked && 'fileName' in checked)
      return { foundAs: fileName, value: { fileName: checked.fileName, data: file.bytes.toString('base64') } }
  }
  return undefined
}

const iconOps = (icon: Icon | undefined, slug: string, at: number): SyncedOp[] =>
  icon ? [{ t: 'set', key: appIconKey(slug), value: icon.value, at }] : []

type FrontMatter = { guide: string; setup: Fields } | { broken: string }

/** Returns the setup at the start of an app's guide. Text that merely looks similar belongs to the person. */
function frontMatterOf(text: string): FrontMatter | undefined {
  const split = splitFrontMatter(text.replaceAll('\r\n', '\n'))
  if (!split.ok) return undefined
  try {
    const setup: unknown = parse(split.block, { logLevel: 'error' })
    const isMapping = isRecord(setup)
    return { guide: split.body, setup: isMapping ? (setup as Fields) : {} }
  } catch (error) {
    if (!/^id:/m.test(split.block)) return undefined
    const [first] = messageOf(error).split('\n')
    return { broken: `${APP_FILE_NAME}'s front matter is not YAML: ${first}` }
  }
}

/**
 * Reads a plain file of the app, and when it was written. Links are refused, because they could lead anywhere on the computer and the agent
 * reads these guides.
 */
function readOwnFile(dir: string, fileName: string): { bytes: Buffer; at: number } | undefined {
  const file = path.join(dir, fileName)
  try {
    const stats = lstatSync(file)
    if (!stats.isFile()) throw new Error(`${fileName} is not a plain file in the app's folder.`)
    return { bytes: readWholeNow(file), at: Math.floor(stats.mtimeMs) }
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')) return undefined
    throw error
  }
}

/** Updates a connection to match the app as this version knows it, so that the person isn't asked again. */
function restampConnection(given: { connections: AppFolders['connections']; slug: string; was: string; now: string }): void {
  const { connections, now, slug, was } = given
  const held = connections.get(slug)
  if (!held) return
  const stamped = { ...held }
  if (held.manifestHash === was) stamped.manifestHash = now
  if (held.approvedManifestHash === was) stamped.approvedManifestHash = now
  if (stamped.manifestHash !== held.manifestHash || stamped.approvedManifestHash !== held.approvedManifestHash)
    connections.set(slug, stamped)
}
