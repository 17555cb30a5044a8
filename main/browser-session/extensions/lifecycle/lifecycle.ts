import { rmdir } from 'node:fs/promises'
import path from 'node:path'
import type { Extensions } from '@tesselwick/desktop/types/extensions.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ExtensionConnection, ListedExtension } from '../../../../src/shared/browser/extensions.ts'
import { logger } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import type { DesktopAppChecks } from '../desktop-app/desktop-app-checks.ts'
import type { CheckedPackage } from '../packages/verify-package.ts'
import type { WebStore } from '../packages/web-store.ts'
import { accessOf, DEBUGGER_REFUSED, joinAccess, newAccessLines, refusalOf, wantsDebugger, type Access } from '../versions/access.ts'
import { chooseVersion } from '../versions/choose-version.ts'
import {
  addVersion,
  clearAside,
  lookInto,
  restoreReplacedVersions,
  readInstalls,
  readVersions,
  removeInstall,
  removeOtherVersions,
} from '../versions/disk.ts'
import { describeVersion } from '../versions/describe.ts'
import { compareExtensionVersions } from '../versions/version.ts'
import { listExtensions } from './list.ts'
import { createExtensionLoader, type OnAllowed } from './loader.ts'
import type { ExtensionRecords } from './records.ts'

/** Keeps the person's browser extensions running. While extensions are turned off, the list is empty and changes do nothing. */
export type BrowserExtensions = {
  /** Loads the installed extensions that are turned on. Call it once, when the browser starts. */
  loadInstalled(): Promise<void>
  /** Downloads newer versions from the store. They take effect with `applyReadyUpdates` or at the next start. */
  downloadUpdates(): Promise<void>
  /** Installs downloaded updates of extensions that are idle. */
  applyReadyUpdates(): Promise<void>
  /** Checks the desktop apps of running extensions again. */
  recheckExtensionConnections(): Promise<void>
  listBrowserExtensions(): Promise<ListedExtension[]>
  /** Call when the person agrees to the further access that an update wants. */
  acceptExtensionUpdate(id: string, version: string): Promise<void>
  setBrowserExtensionEnabled(id: string, isOn: boolean): Promise<void>
  setBrowserExtensionPinned(id: string, isPinned: boolean): void
  /** Deletes an extension and everything that it stored. */
  removeBrowserExtension(id: string): Promise<void>
  /** Returns a package's name, icon and permissions before any of it is installed. */
  describePackage(checked: CheckedPackage): Promise<{ name: string; icon: string | null; access: Access; refusal: string | undefined }>
  /** Installs a package from the store. `shown` is what its store page asked for and the person agreed to. */
  addBrowserExtension(id: string, checked: CheckedPackage, shown: Access): Promise<void>
}

type BrowserExtensionServices = {
  /** The browser's API for extensions. Undefined while extensions are turned off. */
  browser: () => Extensions | undefined
  extensionsDir: string
  records: ExtensionRecords
  webStore: WebStore
  desktopApps: DesktopAppChecks
  /** The ids of extensions whose buttons are hidden from the browser's toolbar. */
  unpinned: { get(): readonly string[]; set(ids: string[]): void }
  onAllowed?: OnAllowed
}

const TURNS = 'browser extensions'

export function createBrowserExtensions(services: BrowserExtensionServices): BrowserExtensions {
  const { browser, desktopApps, extensionsDir, records, unpinned, webStore } = services
  const loader = createExtensionLoader(services)
  const connections = new Map<string, ExtensionConnection>()
  const tellChange = () => publisher.publish('browser.extensions-changed', null)
  const runningOne = (id: string) =>
    browser()
      ?.list()
      .find((extension) => extension.id === id)

  /** Runs one change at a time, in the order requested. Each reads the folder again, since others may have changed it meanwhile. */
  const change = (job: (on: Extensions) => Promise<void>) =>
    inTurn(TURNS, async () => {
      const on = browser()
      if (on) await job(on)
    })

  async function readInstalled() {
    const installs = await readInstalls(extensionsDir)
    if (!installs) throw new Error(`the extensions at ${extensionsDir} cannot be read`)
    return installs
  }

  const recheckExtensionConnections = mergeWaiting('extension connections', async () => {
    let isChanged = false
    for (const { id } of browser()?.list() ?? []) {
      if (!desktopApps.desktopAppOf(id)) continue
      const answer = await desktopApps.checkExtensionConnection(id)
      if (answer === (connections.get(id) ?? null)) continue
      connections.set(id, answer)
      isChanged = true
      logger.info(`extension ${id} desktop app connection: ${answer}`)
    }
    if (isChanged) tellChange()
  })

  async function load(...loading: Parameters<typeof loader.load>) {
    await loader.load(...loading)
    // Not awaited: another maker's program may be slow.
    if (desktopApps.desktopAppOf(loading[1])) void recheckExtensionConnections()
  }

  return {
    recheckExtensionConnections,

    loadInstalled: () =>
      change(async (on) => {
        const isPutBack = await restoreReplacedVersions(extensionsDir).then(
          () => true,
          (error: unknown) => logger.error('an extension that was being replaced could not be put back', error),
        )
        const installs = await readInstalled()
        for (const [id, versions] of installs) {
          if (versions.length === 0) await rmdir(path.join(extensionsDir, id)).catch(() => {})
        }
        if (isPutBack) await clearAside(extensionsDir).catch((error: unknown) => logger.warn("removed extensions' files stay", error))

        const areSomeLost = records.areSomeLost()
        for (const [id, versions] of installs) {
          const oldest = versions.at(-1)
          if (!oldest) continue
          if (!records.extensionRecord(id)) {
            // Without records, it isn't known what the person had turned off. Turning an extension on again counts as agreeing to its
            // access.
            const required = accessOf(oldest.manifest)
            records.updateExtensionRecord(id, { version: oldest.version, required, disabled: areSomeLost })
          }
          if (records.extensionRecord(id)?.disabled) continue
          await load(on, id, versions).catch((error: unknown) => logger.error(`extension ${id} could not be loaded`, error))
        }
        await on.allLoaded()
        if (areSomeLost) records.settleLost()
        tellChange()
      }),

    async downloadUpdates() {
      const before = await readInstalled()
      for (const named of await webStore.fetchStorePackages(Array.from(before.keys()))) {
        const { id, version } = named
        const isNewerThan = (newest: string | undefined) => newest !== undefined && compareExtensionVersions(version, newest) > 0
        if (!isNewerThan(before.get(id)?.[0]?.version)) continue
        try {
          const checked = await webStore.downloadStorePackage(named)
          await inTurn(TURNS, async () => {
            const versions = await readVersions(extensionsDir, id)
            if (!isNewerThan(versions[0]?.version)) return
            const added = await addVersion(extensionsDir, id, checked)
            const { loadable } = chooseVersion([added, ...versions], records.requiredAccess(id))
            const running = runningOne(id)
            await removeOtherVersions(versions, [added, loadable, running && { path: running.folder }])
            logger.info(`extension ${id} downloaded ${version}`)
          })
        } catch (error) {
          logger.error(`extension ${id} could not be updated to ${version}`, error)
        }
      }
      tellChange()
    },

    applyReadyUpdates: mergeWaiting(TURNS, async () => {
      const on = browser()
      if (!on) return
      try {
        const installs = await readInstalled()
        for (const { id, version } of on.list()) {
          const versions = installs.get(id) ?? []
          const { loadable } = chooseVersion(versions, records.requiredAccess(id))
          if (!loadable || loader.hasFailed(loadable) || compareExtensionVersions(loadable.version, version) <= 0) continue
          if (!(await on.isIdle(id))) continue
          logger.info(`extension ${id} updating ${version} to ${loadable.version}`)
          try {
            await load(on, id, versions)
          } catch (error) {
            logger.error(`extension ${id} could not be updated`, error)
          }
          tellChange()
        }
      } catch (error) {
        logger.error("an extension's update could not be loaded", error)
      }
    }),

    async listBrowserExtensions() {
      const on = browser()
      if (!on) return []
      return listExtensions({
        connectionOf: (id) => connections.get(id) ?? null,
        desktopAppOf: (id) => desktopApps.desktopAppOf(id),
        installs: (await readInstalls(extensionsDir)) ?? new Map(),
        requiredAccess: (id) => records.requiredAccess(id),
        running: on.list(),
        unpinned: unpinned.get(),
      })
    },

    acceptExtensionUpdate: (id, version) =>
      change(async (on) => {
        const versions = await readVersions(extensionsDir, id)
        const { awaiting } = chooseVersion(versions, records.requiredAccess(id))
        if (awaiting?.version.version !== version) throw new Error('a different version is waiting')
        const required = joinAccess(records.requiredAccess(id), accessOf(awaiting.version.manifest))
        records.updateExtensionRecord(id, { required })
        if (!records.extensionRecord(id)?.disabled) {
          loader.allow(id, [])
          await load(on, id, versions).finally(tellChange)
        } else tellChange()
      }),

    setBrowserExtensionEnabled: (id, isOn) =>
      change(async (on) => {
        const versions = await readVersions(extensionsDir, id)
        if (versions.length === 0) return
        const isRunning = runningOne(id) !== undefined
        if (isOn && !isRunning) {
          loader.allow(id, versions)
          await load(on, id, versions)
        }
        if (!isOn && isRunning) await on.unload(id)
        records.updateExtensionRecord(id, { disabled: !isOn })
        tellChange()
      }),

    setBrowserExtensionPinned(id, isPinned) {
      const others = unpinned.get().filter((other) => other !== id)
      unpinned.set(isPinned ? others : [...others, id])
      tellChange()
    },

    removeBrowserExtension: (id) =>
      change(async (on) => {
        const versions = (await readInstalled()).get(id)
        if (!versions) return
        const folder = runningOne(id)?.folder ?? versions[0]?.path
        if (folder) await on.remove(folder)
        await removeInstall(extensionsDir, id)
        records.forgetExtensionRecord(id)
        connections.delete(id)
        // Any files that remain are deleted at the next start.
        await clearAside(extensionsDir).catch(() => {})
        tellChange()
      }),

    describePackage: (checked) =>
      // Runs in its turn, because a removal would otherwise delete its files.
      inTurn(TURNS, () =>
        lookInto(extensionsDir, checked, async (version) => {
          const { icon, name } = await describeVersion(version)
          return { name, icon, access: accessOf(version.manifest), refusal: refusalOf(version.manifest) }
        }),
      ),

    addBrowserExtension: (id, checked, shown) =>
      inTurn(TURNS, async () => {
        const on = browser()
        if (!on) throw new Error('extensions are off')
        const versions = await readVersions(extensionsDir, id)
        const added = await addVersion(extensionsDir, id, checked, (manifest) => {
          if (wantsDebugger(manifest)) return DEBUGGER_REFUSED
          return newAccessLines(shown, accessOf(manifest)).length > 0 ? 'the package asks for more than its store page said' : undefined
        })
        const previousVersion = records.extensionRecord(id)?.version ?? null
        records.updateExtensionRecord(id, {
          disabled: false,
          installed: installedSince(previousVersion, added.version),
          required: accessOf(added.manifest),
          version: added.version,
        })
        // Delete the other versions last: the new one can't run until the person's agreement is recorded.
        await removeOtherVersions(versions, [added])
        loader.allow(id, [added])
        await load(on, id, [added]).finally(tellChange)
      }),
  }
}

function installedSince(previousVersion: string | null, version: string) {
  if (previousVersion === null) return { reason: 'install' as const }
  return previousVersion === version ? null : { reason: 'update' as const, previousVersion }
}

/** Runs a job in its turn. Calls made while a job is still waiting for its turn share that job. */
function mergeWaiting(turns: string, job: () => Promise<void>): () => Promise<void> {
  let waiting: Promise<void> | undefined
  return () =>
    (waiting ??= inTurn(turns, () => {
      waiting = undefined
      return job()
    }))
}
