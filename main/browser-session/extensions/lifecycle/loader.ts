import type { Extension, Extensions } from '@tesselwick/desktop/types/extensions.ts'
import { logger } from '../../../base/logger.ts'
import type { Manifest } from '../manifest.ts'
import { chooseVersion } from '../versions/choose-version.ts'
import { removeOtherVersions } from '../versions/disk.ts'
import type { ExtensionVersion } from '../versions/version.ts'
import type { ExtensionRecords } from './records.ts'

/** Hears of an extension that runs since the person said yes to it: open pages may want it, too. */
export type OnAllowed = (extension: Extension, manifest: Manifest) => void

/** Loads extensions into the browser, in the newest version that the person agreed to and that works. */
export function createExtensionLoader({ onAllowed, records }: { records: ExtensionRecords; onAllowed?: OnAllowed }) {
  /** Folders that did not load. They are not tried again in this run, unless the person asks for it. */
  const failedPaths = new Set<string>()
  const justAllowed = new Set<string>()

  return {
    hasFailed: ({ path }: ExtensionVersion) => failedPaths.has(path),
    /** The person wants the extension: what failed is tried again. */
    allow(id: string, versions: readonly ExtensionVersion[]) {
      justAllowed.add(id)
      for (const { path } of versions) failedPaths.delete(path)
    },
    /** Falls back to an older version where a newer one does not load, and deletes what is needed no more. `versions`: newest first. */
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
