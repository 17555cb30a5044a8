import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BrowserTargetId } from '../../../../src/shared/browser/targets.ts'
import type { BrowserViewManager } from '../../../base/browser-view-manager.ts'
import { publisher } from '../../../base/publisher.ts'
import type { BoundGuest, GuestWatcher } from '../../../guests/guest-binders.ts'
import { navigateTarget, pageOnItsWay } from '../../../guests/loads.ts'
import { guests } from '../../../guests/registry.ts'

/** The page tabs, as far as extensions have to do with them. */
export type ExtensionTabs = {
  /** For every page that comes. */
  registerExtensionTab: (bound: Pick<BoundGuest, 'entry' | 'guest'>) => GuestWatcher
  /** The person looks at this page. */
  selectExtensionTab(guest: Guest): void
  /** An extension wants a tab: it opens beside the page that the person looks at. */
  openTabAsked(ask: { address?: string; isActive: boolean }): Promise<Guest>
}

type ExtensionTabsServices = {
  browser: () => Pick<BrowserViewManager, 'createTarget' | 'getTargetMeta' | 'loadPage'>
  timeoutMs?: number
}

const TAB_TIMEOUT_MS = 15_000
/** What an extension may have a tab show. A file is the person's to open. */
const FOR_TABS = /^(?:https?:|about:blank$)/i

export function createExtensionTabs({ browser, timeoutMs = TAB_TIMEOUT_MS }: ExtensionTabsServices): ExtensionTabs {
  let currentTab: Guest | undefined
  const waiting = new Map<BrowserTargetId, (guest: Guest) => void>()
  const selectExtensionTab = (guest: Guest) => void (currentTab = guest)

  return {
    selectExtensionTab,
    registerExtensionTab({ entry, guest }) {
      waiting.get(entry.targetId)?.(guest)
      entry.disposers.add(() => {
        if (currentTab === guest) currentTab = undefined
      })
      return { shown: () => selectExtensionTab(guest) }
    },
    async openTabAsked({ address = 'about:blank', isActive }) {
      if (!FOR_TABS.test(address)) throw new Error('no tab can show this address')
      const opener = currentTab && guests.get(currentTab.targetId)?.entry
      if (!opener || opener.hostId === null) throw new Error('no tab is shown to open one beside')
      const tabId = StoreId.newTabId()
      const { promise: registered, resolve } = Promise.withResolvers<Guest>()
      waiting.set(tabId, resolve)
      // The tab is there before its page is, and would bring back what it says it shows.
      const arrived = pageOnItsWay(tabId)
      try {
        const isThere = browser().createTarget(tabId, { windowId: opener.hostId })
        publisher.publish('browser.open-in-new-tab', {
          background: !isActive,
          isOpen: true,
          tabId,
          targetId: opener.targetId,
          url: address,
        })
        const guest = await withinTimeout(
          isThere.then(
            () => registered,
            () => registered,
          ),
          timeoutMs,
          () => new Error('the tab an extension asked for did not open'),
        )
        // Its tab says why a page does not come.
        if (address !== 'about:blank') await navigateTarget(browser(), { targetId: tabId, url: address })
        return guest
      } finally {
        waiting.delete(tabId)
        arrived()
      }
    },
  }
}
