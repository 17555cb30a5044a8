import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { onTestFinished } from 'vitest'
import { publisher } from '../base/publisher.ts'
import { createBrowserViewManager, type ViewManagerServices } from './view-manager.ts'

/** Starts the built-in browser with pages in memory, and with windows that draw their own. */
export function startMemoryBrowser(limits?: ViewManagerServices['limits']) {
  const desktop = createMemoryDesktop()
  const browser = createBrowserViewManager({ desktop: () => desktop, partition: () => 'persist:test', logger: silentLogger, limits })
  const openWindow = async () => {
    const window = await desktop.windows.open({ bootValues: {} })
    browser.bindHost(window.id)
    // Like the window's page pool, creates an element for each new page.
    const made = new Set<number>()
    const draw = () => {
      for (const target of browser.targetsOf(window.id)) {
        if (made.has(target.generation)) continue
        made.add(target.generation)
        void browser.attachGuest(window.id, target).catch(() => {})
      }
    }
    onTestFinished(publisher.subscribe('browser.targets-changed', () => queueMicrotask(draw)))
    return window
  }
  return { browser, desktop, openWindow }
}
