/*
 * Clears the `pending` folder of each given cache once the version recorded there is no newer than
 * the running one. The version comes from `update-info.json`, or else from the file name in that
 * record. If neither gives a version, the download is kept.
 */
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { isNewer, isVersion } from '@tesselwick/shared/version-order.ts'
import { z } from 'zod'

/**
 * A `version` that `isVersion` rejects fails the whole record, and the file name isn't tried then.
 */
const RecordSchema = z.object({ fileName: z.string(), version: z.string().refine(isVersion).optional() })

type Downloads = { cacheRoot: string; cacheDirNames: readonly string[]; runningVersion: string; logger: Pick<Logger, 'info' | 'warn'> }

/** Deletes downloads that have been installed. Files outside `pending` are kept for the next update. */
export async function removeInstalledDownloads({ cacheRoot, cacheDirNames, runningVersion, logger }: Downloads): Promise<void> {
  for (const name of cacheDirNames) {
    const folder = path.join(cacheRoot, name)
    const pending = path.join(folder, 'pending')
    try {
      const version = await downloadedVersion(path.join(pending, 'update-info.json'))
      // With 2.0.0 running, a pending 2.1.0 stays, while 2.0.0 and 1.9.0 are deleted.
      if (version === undefined || isNewer(version, runningVersion)) continue
      await rm(pending, { recursive: true, force: true })
      logger.info(`Removed the installed download from ${folder}`)
    } catch (error) {
      // Caught inside the loop, so that a folder that can't be cleared doesn't keep the others
      // from being tried.
      logger.warn(`Could not remove the installed download from ${folder}`, error)
    }
  }
}

async function downloadedVersion(record: string): Promise<string | undefined> {
  const text = await readFile(record, 'utf8').catch(() => undefined)
  if (text === undefined) return undefined
  try {
    const { fileName, version } = RecordSchema.parse(JSON.parse(text))
    return version ?? versionInName(fileName)
  } catch {
    return undefined // The record is unreadable, so the download is kept.
  }
}

/** Names have the form `<app>-<version>-<processor>.<ending>`. A preview's version contains hyphens itself. */
function versionInName(fileName: string): string | undefined {
  const found = /-(\d+\.\d+\.\d+(?:-[\dA-Za-z.]+)?)-/.exec(fileName)?.[1]
  // In `T-1.2.0-arm64-mac.zip` the pattern takes `-arm64` for a preview's suffix and finds
  // `1.2.0-arm64`; this cuts it back to 1.2.0. `T-1.2.0-beta.3-x64.zip` gives `1.2.0-beta.3`
  // unchanged.
  const version = found?.replace(/-(?:arm64|x64|universal)$/, '')
  return version !== undefined && isVersion(version) ? version : undefined
}
