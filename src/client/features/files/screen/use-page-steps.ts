/*
 * Takes the tab along when the page it shows goes back or forward, opens a file or leaves for a
 * site. The returned function reads the router's history when the step happens, not when the hook
 * renders. Back and forward use the tab's own history first and turn to the visits of the group
 * tab at its ends. Files become a Files address, while sites change the window's tabs.
 */
import { useRouter } from '@tanstack/react-router'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { useStore } from 'jotai'
import { computer } from '../../../../shared/screens/files.ts'
import { newSiteGroup, pageHrefOf } from '../../../../shared/tab-groups.ts'
import { hostedPageOf, isPageFile, type HostedStep } from '../../browser/hosted-page/hosted-pages.ts'
import { useGroupTab } from '../../../common/tabs/group-tab.ts'
import { moveToGroup, pageTakesOver, selectTab } from '../../../common/tabs/model/group-model.ts'
import { useSurfaceTabId } from '../../../common/tabs/tab-surface.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { getRouterHistory } from '../../../common/tabs/routers/create-tab-router.ts'
import type { AppRouter } from '../../../common/tabs/routers/create-router.ts'
import { listingPathIn } from '../../../common/files/listing/listing-path.ts'
import { applied, type FilesStep } from './steps.ts'

type Around = {
  /** The file is shown without a folder next to it. */
  isFileAlone: boolean
  leaveFile: () => void
  /** The step that the tab shows. */
  shown: FilesStep
}

/** When an HTML file's page navigates, takes the tab to the same place. */
export function usePageSteps({ isFileAlone, leaveFile, shown }: Around): (step: HostedStep) => void {
  const router = useRouter() as unknown as AppRouter
  const groupTab = useGroupTab()
  const tabId = useSurfaceTabId()
  const store = useStore()
  const { apply, stepVisitOf } = useWindowTabActions()

  // Does nothing if this tab hosts no page. A tab that is already in a group hands over to the
  // page there. Otherwise the page is moved to a new group and selected, and then the router goes
  // to that group's address.
  function leaveForSite(url: string) {
    const page = tabId === undefined ? undefined : hostedPageOf(store.get(windowTabsAtom).tabs, tabId)
    if (!page) return
    if (groupTab?.group !== undefined) return apply((state) => pageTakesOver(state, { page: page.id, tab: groupTab.id, url }))
    const site = newSiteGroup()
    apply((state) => selectTab(moveToGroup(state, page.id, site), page.id))
    router.history.push(pageHrefOf(site))
  }

  function showFile(file: string) {
    // The page's own history contains the steps between pages.
    const isPage = isPageFile(file)
    // The root can be written as ~, so it is expanded before the file is looked up in it. Without
    // a result, the intent carries no select at all.
    const select = listingPathIn(expandHomePath(shown.root, api?.homeDir), file)
    const { step } = applied(shown, { type: isPage ? 'followFile' : 'openFile', file, ...(select !== undefined && { select }) })
    // Send the folder next to the file along, like any address from outside.
    void router.navigate({ to: computer.path, search: isFileAlone ? { file } : step, replace: isPage })
  }

  return (step) => {
    const { entries, index } = getRouterHistory(router)
    switch (step.kind) {
      case 'back':
        if (index > 0) return router.history.back()
        // Reached at index 0. With no earlier visit in the group tab either, Back closes the file.
        return groupTab?.past?.length ? stepVisitOf(groupTab.id, -1) : leaveFile()
      case 'forward':
        // With three entries, index 1 still goes forward here, while index 2 moves the group tab
        // one visit on.
        if (index < entries.length - 1) return router.history.forward()
        return groupTab && stepVisitOf(groupTab.id, 1)
      case 'file':
        return showFile(step.path)
      case 'site':
        return leaveForSite(step.url)
    }
  }
}
