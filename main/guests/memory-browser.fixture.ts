import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { onTestFinished } from 'vitest'
import { publisher } from '../base/publisher.ts'
import { createBrowserViewManager, type ViewManagerServices } from './view-manager.ts'

/** The built-in browser with pages in memory, and windows that draw those that are theirs. */
export function startMemoryBrowser(limits?: ViewManagerServices['limits']) {
  const desktop = createMemoryDesktop()
  const browser = createBrowserViewManager({ desktop: () => desktop, partition: () => 'persist:test', logger: silentLogger, limits })
  const openWindow = async () => {
    const window = await desktop.windows.open({ bootValues: {} })
    browser.bindHost(window.id)
    // The window's pool: it makes an element for each page that is new to it.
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
