import { setImmediate as nextTurn } from 'node:timers/promises'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import {
  compareEntries,
  type ComputerEntry,
  type FileEntry,
  type FolderEntry,
  type FolderListing,
  type ListedFolder,
  type RefusedFolder,
} from '../../../src/shared/computer-folder-patch.ts'
import { displayHostPath, folderOf, joinHostPath, nameOfPath } from '../../../src/shared/host-path.ts'
import { osConventionsFor } from '../../../src/shared/os-conventions.ts'
import { iCloudAppFolders, iCloudDrivePath, resolveICloudPath } from '../../permissions/places/icloud.ts'
import { pathModuleFor } from '../../permissions/places/host-paths.ts'
import type { FolderTop, Found, Row } from '../disk/looks.ts'
import { isPresentOn } from '../disk/is-present.ts'
import { readRefusalOf } from '../disk/refusals.ts'
import { isRefusedByName, type ViewRule } from '../view-rule.ts'
import { resolveThroughAliases } from './aliases.ts'
import { describeEntry, NO_NOTES, type AliasTarget, type FolderNotes } from './entries.ts'
import type { FolderServices } from './services.ts'

/** In a folder with more names, only the newest are listed. */
const MAX_ENTRIES = 50_000

export type FolderRead = {
  folder: FolderListing
  notes: FolderNotes
  /** The folder itself, just before it was read. */
  found?: Found
  /** Where its path led. */
  real?: string
}
export type FolderAsk = {
  path: string
  chatId: string
  maxEntries?: number
  /** Called for a very large folder before the rest is read, with the entries at its top by name. */
  onTop?: (folder: ListedFolder) => void
}

/** Reads a folder once. Returns its entries, or why it can't be read. Rejects if there is no folder. */
export async function readComputerFolder(
  { chatId, maxEntries = MAX_ENTRIES, onTop, path: asked }: FolderAsk,
  services: FolderServices,
): Promise<FolderRead> {
  const { accessOf, disk, home, platform, viewRule } = services
  const named = await hostPathOf(asked, services)
  const path = await resolveThroughAliases(named, services)
  const place = { path, display: displayHostPath(path, home) }
  const rule = viewRule()
  const ofApp: FolderRead = { folder: { kind: 'refused', ...place, reason: 'app' }, notes: NO_NOTES }
  if (isRefusedByName(named, rule, platform) || isRefusedByName(path, rule, platform)) return ofApp

  let entries: ComputerEntry[] = []
  const waiting: Row[][] = []
  let known: KnownBeside | undefined
  /** Describes the rows received so far while the disk looks at the next ones. */
  const describeWaiting = (beside: KnownBeside) => entries.push(...describe(waiting.shift() ?? [], beside))
  const describe = (rows: Row[], { notes, targets }: KnownBeside) =>
    rows.map((row) => describeEntry(path, row, notes, targets.get(row[0]))).filter((entry) => !isAppData(entry, rule, platform))
  const showTop = ({ realPath: from, top, total }: FolderTop, beside: KnownBeside) => {
    if (isRefusedByName(from, rule, platform)) return
    onTop?.({ kind: 'listing', ...place, entries: describe(top, beside), total, truncated: total > maxEntries })
  }
  let waitingTop: FolderTop | undefined
  const { foldersFirst } = osConventionsFor(platform).files
  const reading = Promise.all([
    // Start with this: it is quick, and the rows can't be described without it.
    knownBeside(path, services).then((all) => {
      known = all
      if (waitingTop) showTop(waitingTop, all)
      return all
    }),
    disk.look('list', { folder: path, foldersFirst, most: maxEntries }, (part) => {
      if (!Array.isArray(part)) {
        if (known) showTop(part, known)
        else waitingTop = part
        return
      }
      waiting.push(part)
      if (known) describeWaiting(known)
    }),
  ])
  let read: Awaited<typeof reading>
  try {
    read = await reading
  } catch (error) {
    return { folder: await refusalFor(place, error, services), notes: NO_NOTES }
  }
  const [beside, { found, realPath, total }] = read
  // A link may lead to the app's own data.
  if (isRefusedByName(realPath, rule, platform)) return ofApp
  while (waiting.length) {
    describeWaiting(beside)
    // Let other work run while a large folder is read.
    if (waiting.length) await nextTurn()
  }

  const fromApps = await iCloudAppEntries(path, entries, services)
  if (fromApps.entries.length) entries = [...entries, ...fromApps.entries].toSorted(compareEntries)
  if (platform === 'darwin') readHere.add(path)
  const access = await accessOf(chatId, path)
  const folder: ListedFolder = {
    kind: 'listing',
    ...place,
    ...(access && { access }),
    ...(fromApps.areLocked && { appFoldersLocked: true }),
    entries,
    total,
    truncated: total > maxEntries,
  }
  return { folder, notes: beside.notes, found, real: realPath }
}

/** Follows a path that a window gave. The target may have another name. */
export const followedPath = async (asked: string, services: FolderServices): Promise<string> =>
  resolveThroughAliases(await hostPathOf(asked, services), services)

async function hostPathOf(asked: string, services: FolderServices): Promise<string> {
  const { disk, helper, home, platform, run } = services
  const written = expandHomePath(asked, home)
  const paths = pathModuleFor(platform)
  if (!paths.isAbsolute(written)) throw Object.assign(new Error(`Not a path of this computer: ${asked}`), { code: 'ENOENT' })
  return resolveICloudPath(paths.resolve(written), isPresentOn(disk), { platform, helper, run })
}

/** Whether an entry is the app's own data. In a folder that is open to the person, only folders can be. */
const isAppData = (entry: ComputerEntry, rule: ViewRule, platform: NodeJS.Platform) =>
  (entry.kind === 'folder' || entry.modifiedAt === undefined) && isRefusedByName(entry.path, rule, platform)

/** What is known of a folder's entries from other sources than the disk, and where aliases among them lead. */
type KnownBeside = { notes: FolderNotes; targets: ReadonlyMap<string, AliasTarget> }
async function knownBeside(folder: string, services: FolderServices): Promise<KnownBeside> {
  const [hiddenNames, finder] = await Promise.all([hiddenEntryNames(folder, services), finderEntriesOf(folder, services)])
  return { notes: { finder, hiddenNames }, targets: await aliasTargets(folder, finder, services) }
}

/** Errors are ignored here: reading the folder itself reports them better. */
async function finderEntriesOf(folder: string, { finderEntries }: FolderServices): Promise<FolderNotes['finder']> {
  const entries = (await finderEntries?.(folder).catch(() => undefined)) ?? []
  return new Map(entries.map((entry) => [entry.name.normalize('NFC'), entry]))
}

async function aliasTargets(folder: string, finder: FolderNotes['finder'], services: FolderServices): Promise<Map<string, AliasTarget>> {
  const aliases = Array.from(finder.values()).filter(({ alias }) => alias)
  const targets = await Promise.all(
    aliases.map(async ({ name }): Promise<[string, AliasTarget]> => {
      const target = await resolveThroughAliases(joinHostPath(folder, name), services)
      const found = await services.disk.look('examine', { at: target }).catch(() => undefined)
      return [name, { name: nameOfPath(target), row: found ? rowOf(name, found) : [name] }]
    }),
  )
  return new Map(targets)
}

const rowOf = (name: string, { changedAt, createdAt, kind, modifiedAt, size }: Found): Row =>
  kind === 'folder' ? [name, 0, createdAt, modifiedAt] : [name, 0, createdAt, modifiedAt, size, changedAt]

async function refusalFor(
  place: Pick<RefusedFolder, 'path' | 'display'>,
  error: unknown,
  services: FolderServices,
): Promise<RefusedFolder> {
  const { disk, home, platform } = services
  const reason = readRefusalOf(error, platform)
  if (!reason) throw error
  const beside = await finderEntriesOf(folderOf(place.path), services)
  const isPackage = beside.get(nameOfPath(place.path).normalize('NFC'))?.package
  const refusedBy =
    reason === 'account'
      ? await disk.look('shutFolderAbove', { at: place.path }).catch(() => undefined)
      : guardedFolderAbove(place.path, home)
  return { kind: 'refused', ...place, reason, ...(isPackage && { package: true }), ...(refusedBy && { refusedBy }) }
}

/** Folders that macOS opens to an app only after asking the person. */
export const GUARDED_IN_HOME = ['Desktop', 'Documents', 'Downloads', 'Library/Mobile Documents', 'Library/CloudStorage', '.Trash']

/** The folders that a Mac has let the app read since it started. */
const readHere = new Set<string>()

/** Where macOS may still ask the person before the app can read. Nothing but the person's own step into a folder may cause that. */
export function foldersAskedAbout(home: string, platform: NodeJS.Platform): string[] {
  if (platform !== 'darwin') return []
  const read = Array.from(readHere)
  const guarded = [...GUARDED_IN_HOME.map((name) => joinHostPath(home, name)), '/Volumes']
  return guarded.filter((folder) => !read.some((one) => isAtOrIn(folder, one, platform)))
}

function guardedFolderAbove(hostPath: string, home: string): string | undefined {
  const disk = /^\/Volumes\/[^/]+/.exec(hostPath)
  const guarded = [...GUARDED_IN_HOME.map((name) => joinHostPath(home, name)), ...(disk ?? [])]
  return guarded.find((folder) => folder !== hostPath && isAtOrIn(folder, hostPath, 'darwin'))
}

/** The folders that apps have in iCloud Drive. The Finder shows them there, but they lie elsewhere. */
async function iCloudAppEntries(folder: string, held: readonly ComputerEntry[], services: FolderServices) {
  const { disk, helper, platform, run } = services
  if (platform !== 'darwin' || folder !== iCloudDrivePath()) return { entries: [], areLocked: false }
  const { access, folders } = await iCloudAppFolders({ platform, helper, run })
  const names = new Set(held.map(({ name }) => name))
  const entries = await Promise.all(
    folders
      .filter(({ name }) => !names.has(name))
      .map(async ({ name, path }): Promise<FolderEntry | FileEntry> => {
        const found = await disk.look('examine', { at: path }).catch(() => undefined)
        const entry = { name, path: joinHostPath(folder, name) }
        return found ? { kind: 'folder', ...entry, createdAt: found.createdAt, modifiedAt: found.modifiedAt } : { kind: 'file', ...entry }
      }),
  )
  return { entries, areLocked: access === 'refused' }
}

const TIMEOUT_MS = 5000
/** The folder is passed separately, so that the script is the same for every name. */
const HIDDEN_ON_WINDOWS =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; Get-ChildItem -LiteralPath $env:TESSELWICK_FOLDER -Force -Name -Attributes Hidden'

/**
 * The names that the system hides in a folder, besides those that start with a dot. Windows marks the files, and Linux has a list in the
 * folder. On a Mac, the Finder tells.
 */
async function hiddenEntryNames(folder: string, { disk, platform, run }: Pick<FolderServices, 'disk' | 'platform' | 'run'>) {
  if (platform === 'linux') return new Set(await disk.look('lines', { at: `${folder.replace(/\/$/, '')}/.hidden` }).catch(() => []))
  if (platform !== 'win32') return new Set<string>()
  const args = ['-NoProfile', '-NonInteractive', '-Command', HIDDEN_ON_WINDOWS]
  const { code, stdout } = await run('powershell.exe', args, { env: { ...process.env, TESSELWICK_FOLDER: folder }, timeoutMs: TIMEOUT_MS })
  return new Set(code === 0 ? stdout.split(/\r?\n/).filter(Boolean) : [])
}
