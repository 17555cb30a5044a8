import { ownerOfHostGroup } from '../../../shared/tab-groups.ts'
import type { AppTabs } from '../../common/tabs/app-tabs/app-tabs.ts'
import { onPage, replaceTab, selectTab } from '../../common/tabs/model/group-model.ts'
import type { Openers } from '../../common/tabs/openers/openers.ts'
import type { WindowTabs } from '../../common/tabs/window-tabs/window-tabs.ts'
import { everyPageId } from '../../features/browser/tabs/reconcile-guests.ts'

type PageServices = {
  appTabs: Pick<AppTabs, 'select'>
  openers: Pick<Openers, 'showGroup'>
  windowTabs: Pick<WindowTabs, 'apply' | 'state'>
}

/** Leads to an open page, wherever it is: beside a chat, in a tab that has gone on from it, or drawn within a file's tab. */
export function showPage(id: string, services: PageServices): void {
  const { appTabs, openers, windowTabs } = services
  const tab = windowTabs.state().tabs.find((one) => one.id === id || everyPageId([one]).has(id))
  if (tab?.group === undefined) return appTabs.select(id)
  const owner = ownerOfHostGroup(tab.group)
  if (owner !== undefined) return showPage(owner, services)
  windowTabs.apply((state) => selectTab(replaceTab(state, tab.id, onPage(tab, id)), id))
  openers.showGroup(tab.group)
}
