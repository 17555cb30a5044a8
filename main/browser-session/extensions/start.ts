import path from 'node:path'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { ExtensionPress, Extensions } from '@tesselwick/desktop/types/extensions.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { fail } from '@tesselwick/shared/result.ts'
import { logger } from '../../base/logger.ts'
import { workspacePreferences } from '../../base/preferences.ts'
import { createExtensionAsking, type ExtensionAsking } from './asking/add-from-store.ts'
import { createExtensionQuestions, type ExtensionQuestions } from './asking/questions.ts'
import { createDesktopAppChecks, type DesktopAppChecks } from './desktop-app/desktop-app-checks.ts'
import { createBrowserExtensions, type BrowserExtensions } from './lifecycle/lifecycle.ts'
import type { OnAllowed } from './lifecycle/loader.ts'
import { createExtensionRecords } from './lifecycle/records.ts'
import { createWebStore } from './packages/web-store.ts'
import type { ExtensionTabs } from './tabs/extension-tabs.ts'

export type ExtensionsServices = {
  /** Where this computer stores the workspace's browser data. */
  browserDir: () => string
  /** The running desktop, once it has started. Its browser may have been restarted. */
  desktop: () => Pick<Desktop, 'browser' | 'capabilities'> | undefined
  /** Called when an extension was just added, since open pages may need it. Only used where extensions can reach pages. */
  onAllowed?: OnAllowed
  tabs: Pick<ExtensionTabs, 'openTabAsked'>
}

export type RunningExtensions = {
  desktopApps: DesktopAppChecks
  questions: ExtensionQuestions
  /** The extensions of the open workspace. */
  extensions: () => BrowserExtensions
  asking: () => ExtensionAsking
  /** Call when the person presses an extension's button for a page. */
  press(id: string, press: Omit<ExtensionPress, 'window'> & { guest: Guest }): Promise<void>
  /** Loads the installed extensions, once per running browser. After a restart, the browser has none. */
  keepLoaded(): void
  /** Loads extensions and keeps them up to date. Call it once the app has started. Returns a function that stops this. */
  startBrowserExtensions(): () => void
}

/** Lets the app start first. A window that shows extensions loads them sooner. */
const LOAD_AFTER_MS = 10_000
/** Updates can wait until long after the start. */
const FIRST_UPDATES_AFTER_MS = 10 * 60_000
const UPDATES_EVERY_MS = 5 * 60 * 60_000

export function createRunningExtensions({ browserDir, desktop, onAllowed, tabs }: ExtensionsServices): RunningExtensions {
  const browser = () => desktop()?.capabilities.extensions
  const desktopApps = createDesktopAppChecks({
    openPath: async (place) => desktop()?.capabilities.system?.openPath(place) ?? fail(new Error('This computer opens no apps')),
  })
  const questions = createExtensionQuestions()
  const tellAllowed: OnAllowed = (...allowed) => {
    if (browser()?.reachGuests) onAllowed?.(...allowed)
  }

  function open() {
    const extensionsDir = path.join(browserDir(), 'extensions')
    const records = createExtensionRecords(browserDir())
    const webStore = createWebStore({ browserVersion: () => desktop()?.browser.version.replace(/^.*\//, '') ?? '' })
    const unpinned = {
      get: () => workspacePreferences().get('unpinnedExtensions'),
      set: (ids: string[]) => workspacePreferences().set('unpinnedExtensions', ids),
    }
    const extensions = createBrowserExtensions({ browser, desktopApps, extensionsDir, onAllowed: tellAllowed, records, unpinned, webStore })
    return { extensions, asking: createExtensionAsking({ extensions, extensionsDir, questions, records, webStore }) }
  }
  let current: ReturnType<typeof open> | undefined
  const extensions = () => (current ??= open()).extensions
  const asking = () => (current ??= open()).asking

  let loadedInto: Extensions | undefined
  function keepLoaded() {
    const on = browser()
    if (!on || on === loadedInto) return
    loadedInto = on
    on.onAccess(({ access, extension }) => asking().confirmPermissions(extension, access))
    on.onTab(({ address, isActive }) => tabs.openTabAsked({ address, isActive }))
    extensions()
      .loadInstalled()
      .then(() => extensions().recheckExtensionConnections())
      .catch((error: unknown) => logger.error('the browser’s extensions could not be loaded', error))
  }

  async function update() {
    if (!browser()) return
    keepLoaded()
    // Updates downloaded earlier are applied even if the store can't be reached.
    await extensions()
      .downloadUpdates()
      .catch((error: unknown) => logger.warn('updates of extensions could not be downloaded', error))
    await extensions().applyReadyUpdates()
  }

  return {
    asking,
    desktopApps,
    extensions,
    keepLoaded,
    async press(id, press) {
      const on = browser()
      if (!on) throw new Error('extensions are off')
      await on.press(id, { ...press, window: press.guest.window })
    },
    questions,
    startBrowserExtensions() {
      const timers = [
        setTimeout(keepLoaded, LOAD_AFTER_MS),
        setTimeout(() => void update(), FIRST_UPDATES_AFTER_MS),
        setInterval(() => void update(), UPDATES_EVERY_MS),
      ]
      for (const timer of timers) timer.unref()
      return () => timers.forEach((timer) => clearTimeout(timer))
    },
  }
}
