import { browserTargetOf, type BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { hostGroupOf } from '../../../../shared/tab-groups.ts'
import type { GuestHandle } from '../../../common/pages/guest-handle.ts'
import type { BrowserTabs } from '../../../common/tabs/openers/browser-tabs.ts'
import { hostLoads } from '../hosted-page/host-loads.ts'
import { hostedPageOf, hostedPageStep } from '../hosted-page/hosted-pages.ts'
import {
  addPages,
  pageNavigated,
  replaceTab,
  sameAddress,
  selectedTabIn,
  selectTab,
  tabsIn,
  visitInTab,
} from '../../../common/tabs/model/group-model.ts'
import { isHomeTab, newScreenId } from '../../../common/tabs/model/window-tab.ts'
import type { WindowTabs } from '../../../common/tabs/window-tabs/window-tabs.ts'

type BrowserTabsServices = {
  windowTabs: WindowTabs
  groupOnScreen: () => string | undefined
  /** Makes the main process create a tab's page in this window. Resolves once the page exists. */
  openPage: (page: { targetId: BrowserTargetId; url?: string; restoreUrl?: string; isGlance?: boolean }) => Promise<unknown>
  getGuest: (targetId: BrowserTargetId) => Pick<GuestHandle, 'allowSound' | 'load' | 'url'> | undefined
  takeKeyboardOnArrival: (targetId: BrowserTargetId) => void
  hasFocus: () => boolean
}

/** Manages a window's page tabs and their pages. Each operation changes the tab first, so that it is drawn before its page arrives. */
export function createBrowserTabs(services: BrowserTabsServices): BrowserTabs {
  const { getGuest, groupOnScreen, hasFocus, openPage, windowTabs } = services
  const visitTo = (url: string | undefined, id = newScreenId()) => ({
    id,
    openedAt: Date.now(),
    ...(url === undefined ? {} : { openedUrl: url, url }),
  })
  const targetOf = browserTargetOf

  /** An error can be ignored here, because the tab shows it. */
  function begin(id: string, url: string | undefined, { isGlance = false, isHeard = false } = {}): string {
    const targetId = targetOf(id)
    openPage({ targetId, ...(url === undefined ? {} : { url }), ...(isGlance && { isGlance }) }).then(
      () => isHeard && getGuest(targetId)?.allowSound(),
      () => {},
    )
    return id
  }

  function navigateTab(id: string, url: string): void {
    if (!windowTabs.state().tabs.some((tab) => tab.id === id)) return
    windowTabs.apply((state) => pageNavigated(state, id, url))
    const guest = getGuest(targetOf(id))
    if (guest) guest.load(url).catch(() => {}) // The tab itself shows the error.
    else begin(id, url)
  }

  const open: BrowserTabs['open'] = (url, { group, id, isOpen, replacing, show = false } = {}) => {
    const page = visitTo(url, id)
    windowTabs.openPage({ page, ...(group === undefined ? {} : { group }), ...(replacing ? { replacing } : {}), select: show })
    return isOpen ? page.id : begin(page.id, url, { isHeard: url !== undefined && hasFocus() })
  }

  const openBehind: BrowserTabs['openBehind'] = (url, group, { id, isOpen } = {}) => {
    const page = visitTo(url, id)
    windowTabs.apply((state) => addPages(state, [{ ...page, group }]))
    return isOpen ? page.id : begin(page.id, url)
  }

  return {
    open,
    navigateTab,
    navigate(url) {
      const up = windowTabs.selectedTabIn(groupOnScreen() ?? '')
      if (up) navigateTab(up.id, url)
    },
    openBehind,
    openGlance(url, group) {
      const page = visitTo(url)
      windowTabs.apply((state) => addPages(state, [{ ...page, group }]))
      return begin(page.id, url, { isGlance: true })
    },
    openOrFocus(url, options = {}) {
      const onScreen = groupOnScreen()
      const group = options.group ?? onScreen ?? ''
      const state = windowTabs.state()
      const same = tabsIn(state, group).find((tab) => tab.kind === 'page' && sameAddress(tab.url, url))
      if (same && (options.show || group === onScreen)) windowTabs.select(same.id)
      if (same) return same.id
      const up = group === onScreen ? undefined : selectedTabIn(state, group)
      return open(url, { ...options, ...(up && isHomeTab(up) ? { replacing: up } : {}) })
    },
    pageAtFile(fileUrl, owner) {
      const page = hostedPageOf(windowTabs.state().tabs, owner)
      const target = page && targetOf(page.id)
      const shown = target && (hostLoads.get(target) ?? (getGuest(target)?.url() || page.url))
      if (page && shown && !hostedPageStep(shown, fileUrl)) return page.id
      const id = page?.id ?? openBehind(fileUrl, hostGroupOf(owner))
      hostLoads.set(targetOf(id), fileUrl)
      if (page) navigateTab(id, fileUrl)
      else windowTabs.select(id)
      return id
    },
    openForAnotherWindow(url, group) {
      // Leave out the time of opening: the other window opens the page, and its address must be requested only once.
      const { openedAt: _openedAt, ...page } = visitTo(url)
      windowTabs.apply((state) => selectTab(addPages(state, [{ ...page, group }]), page.id))
      return page.id
    },
    pageInPlaceOf(tab, url) {
      const page = visitTo(url)
      windowTabs.apply((state) => replaceTab(state, tab.id, visitInTab(tab, { ...page, kind: 'page' })))
      return begin(page.id, url)
    },
    restore(id) {
      const tab = windowTabs.state().tabs.find((one) => one.id === id)
      if (tab?.kind !== 'page') return false
      const { url } = tab
      openPage({ targetId: targetOf(id), ...(url && url !== 'about:blank' ? { restoreUrl: url } : {}) }).catch(() => {}) // The tab itself shows the error.
      return true
    },
    takeKeyboardOnArrival: (id) => services.takeKeyboardOnArrival(targetOf(id)),
  }
}
