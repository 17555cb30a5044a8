import path from 'node:path'
import { handOverFolder } from '../../base/files/hand-over-folder.ts'
import { rm, writeFile } from '../../base/files/own-data.ts'
import type { Disk } from '../disk/disk.ts'
import { curateCandidates, isThisApp, isUnnamedHandler } from './curate-candidates.ts'
import { openCache, type CacheKind, type CachedValue, type FileOpenTarget } from './open-with-cache.ts'
import type { SystemCandidate } from './system-candidate.ts'
import { createSystemPrograms, type SystemProgramsServices } from './system-programs.ts'

export type OpenWithServices = SystemProgramsServices & {
  disk: Disk
  /** Keeps answers between runs. */
  cacheFile: string
  now: () => number
}
export type OpenWith = ReturnType<typeof createOpenWith>

/** A program that can open a file, as listed in the menu. */
type OpenWithCandidate = { appName: string; appPath: string; iconUrl: string | null; isDefault: boolean }

const FOLDER_CANDIDATES_KEY = 'folder'
const COMMON_FILE_EXTENSIONS = '.txt .md .pdf .html .csv .json .docx .xlsx .pptx .png .jpg .svg .mp4 .mov .mp3 .zip'.split(' ')
/** Used when a file's program couldn't be found out. */
const fallbackTarget: FileOpenTarget = { appName: null, iconUrl: null, launchAppPath: null, opensUnnamed: false }

/**
 * How files open outside the app: the program that the system would choose, and all that could open them. The system's tools are slow, so
 * earlier answers are returned at once and refreshed in the background. Nothing here rejects.
 */
export function createOpenWith(services: OpenWithServices) {
  const { disk, platform } = services
  const programs = createSystemPrograms(services)
  let opening: ReturnType<typeof openCache> | undefined
  const openedCache = () => (opening ??= openCache(services.cacheFile, services.now))
  /** Running requests, and also finished ones for things without an extension. */
  const asked = new Map<string, Promise<unknown>>()
  const drawing = new Map<string, Promise<unknown>>()

  /** Shares one request among all callers. A failed one is forgotten. */
  function once<Value>(key: string, ask: () => Promise<Value>): Promise<Value> {
    const known = asked.get(key) as Promise<Value> | undefined
    if (known) return known
    const answer = ask()
    asked.set(key, answer)
    answer.catch(() => asked.delete(key))
    return answer
  }

  /** Does the same for answers that are kept between runs. */
  async function kept<Kind extends CacheKind>(kind: Kind, key: string, ask: () => Promise<CachedValue<Kind>>): Promise<CachedValue<Kind>> {
    const cache = await openedCache()
    const known = cache.read(kind, key)
    if (known?.isStale === false) return known.value
    const name = `${kind} ${key}`
    const answer = once(name, async () => {
      const value = await ask()
      cache.write(kind, { [key]: value })
      asked.delete(name)
      return value
    })
    if (!known) return answer
    // The next call tries again.
    answer.catch(() => {})
    return known.value
  }

  async function getFileOpenTarget(hostPath: string): Promise<FileOpenTarget> {
    const { isFolder, key } = await kindOf(hostPath)
    const resolve = () => resolveTarget(hostPath, isFolder)
    return (key ? kept('targets', key, resolve) : once(`target of ${hostPath}`, resolve)).catch(() => fallbackTarget)
  }

  async function resolveTarget(hostPath: string, isFolder: boolean): Promise<FileOpenTarget> {
    const app = await programs.associated({ path: hostPath, isFolder })
    if (app && isThisApp(app)) {
      const promoted = (await getFileOpenCandidates(hostPath)).find(({ isDefault }) => isDefault)
      if (!promoted) return fallbackTarget
      const { appName, appPath, iconUrl } = promoted
      return { appName, iconUrl: iconUrl ?? (await getFileTypeIconUrl(hostPath)), launchAppPath: appPath, opensUnnamed: false }
    }
    const opensUnnamed = app !== null && isUnnamedHandler(app)
    const named = opensUnnamed ? null : app
    const iconUrl = named?.iconUrl ?? (await getFileTypeIconUrl(hostPath))
    const launchAppPath = (named?.isBehindThisApp && named.appPath) || null
    return { appName: named?.appName ?? null, iconUrl, launchAppPath, opensUnnamed }
  }

  async function getFileTypeIconUrl(hostPath: string): Promise<string | null> {
    const drawn = await programs.icons?.([hostPath])
    return drawn?.[hostPath] ?? null
  }

  async function getFileOpenCandidates(hostPath: string): Promise<OpenWithCandidate[]> {
    if (!programs.candidates) return []
    const { isFolder, key } = await kindOf(hostPath)
    const list = () => programs.candidates?.(hostPath) ?? Promise.resolve([])
    const listed = key ? kept('candidates', key, list) : once(`programs for ${hostPath}`, list)
    const shown = curateCandidates(await listed.catch((): SystemCandidate[] => []), isFolder ? '' : key)
    const icons = await resolveIcons(shown.map(({ appPath }) => appPath))
    return shown.map(({ appName, appPath, isDefault }, index) => ({ appName, appPath, iconUrl: icons[index], isDefault }))
  }

  /** The icons of programs. All new ones are drawn together. Outdated ones are redrawn together, in the background. */
  async function resolveIcons(appPaths: readonly string[]): Promise<(string | null)[]> {
    const cache = await openedCache()
    const draw = (wanted: readonly string[]) => {
      if (!wanted.length) return
      const batch = Promise.resolve(programs.icons?.(wanted))
        .then((icons) => cache.write('icons', icons ?? {}))
        // Go without an icon for now.
        .catch(() => {})
        .finally(() => wanted.forEach((appPath) => drawing.delete(appPath)))
      for (const appPath of wanted) drawing.set(appPath, batch)
    }
    const idle = appPaths.filter((appPath) => !drawing.has(appPath))
    draw(idle.filter((appPath) => !cache.read('icons', appPath)))
    draw(idle.filter((appPath) => cache.read('icons', appPath)?.isStale))
    return Promise.all(
      appPaths.map(async (appPath) => {
        if (!cache.read('icons', appPath)) await drawing.get(appPath)
        return cache.read('icons', appPath)?.value ?? null
      }),
    )
  }

  /** The key under which answers are kept: a file's extension with its dot. A file without one has a key of its own. */
  async function kindOf(hostPath: string): Promise<{ isFolder: boolean; key: string }> {
    const found = await disk.look('examine', { at: hostPath }).catch(() => undefined)
    const isFolder = found?.kind === 'folder'
    return { isFolder, key: isFolder ? FOLDER_CANDIDATES_KEY : path.extname(hostPath).toLowerCase() }
  }

  return {
    getFileOpenTarget,
    getFileOpenCandidates,

    /** The icon of an installed Mac program; null if it isn't installed. */
    getMacAppIconUrl: async (bundleId: string): Promise<string | null> => {
      const { bundleIcon } = programs
      return bundleIcon ? once(`icon of ${bundleId}`, () => bundleIcon(bundleId)).catch(() => null) : null
    },

    /** The program for all addresses of a scheme, such as the browser for "https", or the one that shows folders. */
    programFor: async (opened: { scheme: string } | 'folder'): Promise<Pick<FileOpenTarget, 'appName' | 'iconUrl'>> => {
      const asked = opened === 'folder' ? { path: path.resolve('/'), isFolder: true } : opened
      const app = await programs.associated(asked).catch(() => null)
      return { appName: app?.appName ?? null, iconUrl: app?.iconUrl ?? null }
    },

    /** Asks about common kinds of files before anybody opens a menu. Only macOS is slow enough to need it. */
    warmCommonFileOpenTargets: async (): Promise<void> => {
      if (platform !== 'darwin') return
      const cache = await openedCache()
      const missing = COMMON_FILE_EXTENSIONS.filter(
        (extension) => !cache.read('targets', extension) || !cache.read('candidates', extension),
      )
      if (!missing.length) return
      let folder: string | undefined
      try {
        folder = await handOverFolder()
        for (const extension of missing) {
          const sample = path.join(folder, `sample${extension}`)
          await writeFile(sample, '')
          await getFileOpenTarget(sample)
          await getFileOpenCandidates(sample)
        }
      } catch {
        // After a failure, such as a full disk, menus ask when they open.
      } finally {
        if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {})
      }
    },
  }
}
