import type { Extension, Extensions } from '@tesselwick/desktop/types/extensions.ts'
import { logger } from '../../../base/logger.ts'
import type { Manifest } from '../manifest.ts'
import { chooseVersion } from '../versions/choose-version.ts'
import { removeOtherVersions } from '../versions/disk.ts'
import type { ExtensionVersion } from '../versions/version.ts'
import type { ExtensionRecords } from './records.ts'

/** Called when an extension runs for the first time after the person agreed to it. It may need to run in pages that are already open. */
export type OnAllowed = (extension: Extension, manifest: Manifest) => void

/** Loads each extension into the browser, in the newest version that works and that the person agreed to. */
export function createExtensionLoader({ onAllowed, records }: { records: ExtensionRecords; onAllowed?: OnAllowed }) {
  /** Folders that failed to load. They aren't tried again until the next start, unless the person asks. */
  const failedPaths = new Set<string>()
  const justAllowed = new Set<string>()

  return {
    hasFailed: ({ path }: ExtensionVersion) => failedPaths.has(path),
    /** Call when the person wants the extension: versions that failed are tried again. */
    allow(id: string, versions: readonly ExtensionVersion[]) {
      justAllowed.add(id)
      for (const { path } of versions) failedPaths.delete(path)
    },
    /** Loads the newest version that works and deletes those no longer needed. `versions` must be sorted newest first. */
    async load(browser: Extensions, id: string, versions: readonly ExtensionVersion[]): Promise<void> {
      let failure: unknown = new Error('no version of it can run')
      for (;;) {
        const untried = versions.filter(({ path }) => !failedPaths.has(path))
        const { loadable } = chooseVersion(untried, records.requiredAccess(id))
        if (!loadable) throw failure
        const before = records.extensionRecord(id)
        const { installed = null, version = null } = before ?? {}
        const isUpdate = version !== null && version !== loadable.version && !installed
        const news = isUpdate ? ({ reason: 'update', previousVersion: version } as const) : installed
        records.updateExtensionRecord(id, { version: loadable.version, installed: news })
        try {
          const extension = await browser.load(loadable.path, { granted: before?.optional, installed: news })
          records.updateExtensionRecord(id, { installed: null })
          if (justAllowed.delete(id)) onAllowed?.(extension, loadable.manifest)
          await removeOtherVersions(versions, [loadable, versions[0]])
          return
        } catch (error) {
          logger.error(`extension ${id} ${loadable.version} did not load`, error)
          records.updateExtensionRecord(id, { installed, version })
          failedPaths.add(loadable.path)
          failure = error
        }
      }
    },
  }
}
