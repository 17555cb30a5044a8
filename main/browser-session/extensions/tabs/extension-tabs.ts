import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BrowserTargetId } from '../../../../src/shared/browser/targets.ts'
import type { BrowserViewManager } from '../../../base/browser-view-manager.ts'
import { publisher } from '../../../base/publisher.ts'
import type { BoundGuest, GuestWatcher } from '../../../guests/guest-binders.ts'
import { navigateTarget, pageOnItsWay } from '../../../guests/loads.ts'
import { guests } from '../../../guests/registry.ts'

export type ExtensionTabs = {
  /** Call for each new page. */
  registerExtensionTab: (bound: Pick<BoundGuest, 'entry' | 'guest'>) => GuestWatcher
  /** Call when the person switches to this page. */
  selectExtensionTab(guest: Guest): void
  /** Opens a tab for an extension, beside the page that the person is looking at. */
  openTabAsked(ask: { address?: string; isActive: boolean }): Promise<Guest>
}

type ExtensionTabsServices = {
  browser: () => Pick<BrowserViewManager, 'createTarget' | 'getTargetMeta' | 'loadPage'>
  timeoutMs?: number
}

const TAB_TIMEOUT_MS = 15_000
/** Addresses that an extension may open in a tab. Only the person may open files. */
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
      // The tab exists before its page does, and would otherwise load its address itself.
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
        // If loading fails, the tab shows why.
        if (address !== 'about:blank') await navigateTarget(browser(), { targetId: tabId, url: address })
        return guest
      } finally {
        waiting.delete(tabId)
        arrived()
      }
    },
  }
}
