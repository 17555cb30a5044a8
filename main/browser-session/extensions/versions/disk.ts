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
import { compareExtensionVersions, type ExtensionVersion } from './version.ts'

// The extensions folder holds `<id>/<version>_0` for each version that is kept. A version comes and goes by one rename, so that its
// folder is whole at any moment. What is being unpacked, replaced or deleted lies in a second folder beside it.

const asideOf = (extensionsDir: string) => `${path.resolve(extensionsDir)}-aside`
/** Deleting a folder that another program looks into is worth another try. */
const DELETE = { recursive: true, force: true, maxRetries: 3 }

/**
 * What is installed: each extension's versions, newest first. Null when the folder cannot be read, which does not mean that there is
 * nothing.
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

/** The versions of one extension, newest first. What cannot be read is none. */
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

/** Adds a version whole or not at all, in place of the same version where it is there. `refusal` may tell why it must not be added. */
export function addVersion(
  extensionsDir: string,
  id: string,
  checked: CheckedPackage,
  refusal?: (manifest: Manifest) => string | undefined,
): Promise<ExtensionVersion> {
  return unpackAside(extensionsDir, checked, async (staging) => {
    const { manifest, version } = await readVersion(staging)
    if (manifest.manifest_version < 3) throw new Error('the extension is made for an older browser')
    const reason = refusal?.(manifest)
    if (reason) throw new Error(reason)
    const place = path.join(extensionsDir, id, `${version}_0`)
    await mkdir(path.dirname(place), { recursive: true })
    await takePlace(extensionsDir, staging, place)
    return { manifest, path: place, version }
  })
}

/** Reads a package's files without adding it; they are gone afterwards. */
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

/** Names a replaced version after its place, for `putBackReplaced`. */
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
 * Puts back the versions that were moved aside for a replacement which never came, because the app ended in between. To be called at
 * the start, before anything reads what is installed.
 */
export async function putBackReplaced(extensionsDir: string): Promise<void> {
  const aside = asideOf(extensionsDir)
  for (const name of await readdir(aside).catch(() => [])) {
    const [, id, version] = REPLACED.exec(name) ?? []
    // Without the extension's folder, it was removed since.
    if (!id || !version || !existsSync(path.join(extensionsDir, id)) || existsSync(path.join(extensionsDir, id, version))) continue
    await moveFolder(path.join(aside, name), path.join(extensionsDir, id, version))
  }
}

/** Deletes all versions but those to keep. One that resists is logged and stays. */
export async function removeOtherVersions(
  versions: readonly ExtensionVersion[],
  keep: readonly (Pick<ExtensionVersion, 'path'> | null | undefined)[],
): Promise<void> {
  const kept = new Set(keep.map((version) => version?.path))
  for (const version of versions) {
    if (!kept.has(version.path)) await discard(path.resolve(version.path, '../..'), version.path)
  }
}

/** Deletes an extension with all its versions. */
export async function removeInstall(extensionsDir: string, id: string): Promise<void> {
  const out = path.join(asideOf(extensionsDir), randomUUID())
  await mkdir(path.dirname(out), { recursive: true })
  if (await moveFolderIfThere(path.join(extensionsDir, id), out)) await rm(out, DELETE)
}

/** Deletes what was unpacked, replaced or removed and still lies beside the extensions. */
export const clearAside = (extensionsDir: string): Promise<void> => rm(asideOf(extensionsDir), DELETE)

/** Takes a folder out of use at once, and then deletes it. */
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
/** On Windows a virus scanner may hold a file of the folder open for a moment. */
const HELD_OPEN: ReadonlySet<unknown> = new Set(['EACCES', 'EBUSY', 'EPERM'])

/** Gives a folder another place by one rename. */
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

/** The same for a folder that may not be there. Answers whether it was. */
async function moveFolderIfThere(from: string, to: string): Promise<boolean> {
  try {
    await moveFolder(from, to)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
}
