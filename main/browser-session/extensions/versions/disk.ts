import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { logger } from '../../../base/logger.ts'
import { isExtensionId } from '../extension-id.ts'
import { ManifestSchema, parseManifest, type Manifest } from '../manifest.ts'
import { unpackPackage } from '../packages/unpack-package.ts'
import type { CheckedPackage } from '../packages/verify-package.ts'
import { OLDER_REFUSED } from './access.ts'
import { compareExtensionVersions, type ExtensionVersion } from './version.ts'

// The extensions folder holds `<id>/<version>_0` for each stored version. A version is added or removed by a single rename, so its folder
// is always complete. Whatever is being unpacked, replaced or deleted is kept in a second folder next to it.

const asideOf = (extensionsDir: string) => `${path.resolve(extensionsDir)}-aside`
/** Retries, because another program may have the folder open. */
const DELETE = { recursive: true, force: true, maxRetries: 3 }

/**
 * The versions of each installed extension, newest first. Null if the folder can't be read, which doesn't mean that nothing is installed.
 */
export async function readInstalls(extensionsDir: string): Promise<Map<string, ExtensionVersion[]> | null> {
  let names: string[]
  try {
    names = await readdir(extensionsDir)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? new Map() : null
  }
  return new Map(await Promise.all(names.filter(isExtensionId).map(async (id) => [id, await readVersions(extensionsDir, id)] as const)))
}

/** The versions of one extension, newest first. Empty if the folder can't be read. */
export async function readVersions(extensionsDir: string, id: string): Promise<ExtensionVersion[]> {
  const folder = path.join(extensionsDir, id)
  const names = await readdir(folder).catch(() => [])
  const versions = await Promise.all(names.map((name) => readVersion(path.join(folder, name)).catch(() => undefined)))
  return versions.filter((version) => version !== undefined).toSorted((one, other) => compareExtensionVersions(other.version, one.version))
}

async function readVersion(folder: string): Promise<ExtensionVersion> {
  const manifest = ManifestSchema.parse(parseManifest(await readFile(path.join(folder, 'manifest.json'), 'utf8')))
  return { manifest, path: folder, version: manifest.version }
}

/** Adds a version completely or not at all, replacing the same version if it exists. `refusal` may return why it must not be added. */
export function addVersion(
  extensionsDir: string,
  id: string,
  checked: CheckedPackage,
  refusal?: (manifest: Manifest) => string | undefined,
): Promise<ExtensionVersion> {
  return unpackAside(extensionsDir, checked, async (staging) => {
    const { manifest, version } = await readVersion(staging)
    if (manifest.manifest_version < 3) throw new Error(OLDER_REFUSED)
    const reason = refusal?.(manifest)
    if (reason) throw new Error(reason)
    const place = path.join(extensionsDir, id, `${version}_0`)
    await mkdir(path.dirname(place), { recursive: true })
    await takePlace(extensionsDir, staging, place)
    return { manifest, path: place, version }
  })
}

/** Unpacks a package temporarily to read its files. */
export function lookInto<Answer>(
  extensionsDir: string,
  checked: CheckedPackage,
  read: (version: ExtensionVersion) => Promise<Answer>,
): Promise<Answer> {
  return unpackAside(extensionsDir, checked, async (staging) => read(await readVersion(staging)))
}

async function unpackAside<Answer>(extensionsDir: string, checked: CheckedPackage, job: (staging: string) => Promise<Answer>) {
  const staging = path.join(asideOf(extensionsDir), randomUUID())
  try {
    await mkdir(staging, { recursive: true })
    await unpackPackage(checked, staging)
    return await job(staging)
  } finally {
    await rm(staging, DELETE).catch((error: unknown) => logger.warn(`what is left of a package stays at ${staging}`, error))
  }
}

/** The name of a replaced version's folder. It tells `restoreReplacedVersions` where the version belongs. */
const REPLACED = /^([a-p]{32})\.([\d.]+_0)\.[\da-f-]{36}$/

async function takePlace(extensionsDir: string, staging: string, place: string) {
  const [id, version] = [path.basename(path.dirname(place)), path.basename(place)]
  const replaced = path.join(asideOf(extensionsDir), `${id}.${version}.${randomUUID()}`)
  const wasThere = await moveFolderIfThere(place, replaced)
  try {
    await moveFolder(staging, place)
  } catch (error) {
    if (wasThere) await moveFolder(replaced, place)
    throw error
  }
  if (wasThere) await discard(extensionsDir, replaced)
}

/**
 * Restores versions that were moved aside for a replacement that never came, because the app ended in between. Call it at the start, before
 * anything reads the installed extensions.
 */
export async function restoreReplacedVersions(extensionsDir: string): Promise<void> {
  const aside = asideOf(extensionsDir)
  for (const name of await readdir(aside).catch(() => [])) {
    const [, id, version] = REPLACED.exec(name) ?? []
    // If the extension's folder is gone, the extension was removed since.
    if (!id || !version || !existsSync(path.join(extensionsDir, id)) || existsSync(path.join(extensionsDir, id, version))) continue
    await moveFolder(path.join(aside, name), path.join(extensionsDir, id, version))
  }
}

/** Deletes all versions except those to keep. One that can't be deleted is logged and stays. */
export async function removeOtherVersions(
  versions: readonly ExtensionVersion[],
  keep: readonly (Pick<ExtensionVersion, 'path'> | null | undefined)[],
): Promise<void> {
  const kept = new Set(keep.map((version) => version?.path))
  for (const version of versions) {
    if (!kept.has(version.path)) await discard(path.resolve(version.path, '../..'), version.path)
  }
}

export async function removeInstall(extensionsDir: string, id: string): Promise<void> {
  const out = path.join(asideOf(extensionsDir), randomUUID())
  await mkdir(path.dirname(out), { recursive: true })
  if (await moveFolderIfThere(path.join(extensionsDir, id), out)) await rm(out, DELETE)
}

/** Deletes what was unpacked, replaced or removed and is still next to the extensions. */
export const clearAside = (extensionsDir: string): Promise<void> => rm(asideOf(extensionsDir), DELETE)

/** Moves a folder out of use at once, then deletes it. */
async function discard(extensionsDir: string, folder: string) {
  const out = path.join(asideOf(extensionsDir), randomUUID())
  try {
    await mkdir(path.dirname(out), { recursive: true })
    if (await moveFolderIfThere(folder, out)) await rm(out, DELETE)
  } catch (error) {
    logger.warn(`an extension's old version stays at ${folder}`, error)
  }
}

const ATTEMPTS = 5
const PAUSE_STEP_MS = 200
/** On Windows, a virus scanner may briefly hold a file in the folder open. */
const HELD_OPEN: ReadonlySet<unknown> = new Set(['EACCES', 'EBUSY', 'EPERM'])

/** Moves a folder by a single rename, retrying while a file in it is held open. */
async function moveFolder(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (attempt === ATTEMPTS || !HELD_OPEN.has((error as NodeJS.ErrnoException).code)) throw error
      await pause(attempt * PAUSE_STEP_MS)
    }
  }
}

/** Like `moveFolder`, for a folder that may not exist. Returns whether it did. */
async function moveFolderIfThere(from: string, to: string): Promise<boolean> {
  try {
    await moveFolder(from, to)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
}
