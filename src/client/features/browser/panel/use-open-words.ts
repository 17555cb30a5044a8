import { useStore } from 'jotai'
import type { RefObject } from 'react'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { fileHref, folderHref } from '../../../../shared/screen-routes.ts'
import { isSiteGroup } from '../../../../shared/tab-groups.ts'
import { mayLeavePage } from '../../../common/pages/may-leave.ts'
import { getGuest } from '../../../common/pages/pool.ts'
import { resolveUrlOrSearch } from '../../../common/links/resolve-url-or-search.ts'
import { locateToOpen, typedPathHere, type LocatedTypedPath } from '../../../common/files/typed-path/locate-typed-path.ts'
import type { TypedPath } from '../../../common/files/typed-path/typed-path.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { lateBrowserTabs } from '../../../common/tabs/openers/browser-tabs.ts'
import { replaceTab, selectedTabIn, visitInTab } from '../../../common/tabs/model/group-model.ts'
import { newScreenId, type PageTab } from '../../../common/tabs/model/window-tab.ts'
import { groupOnScreenAtom } from '../../../common/tabs/window-tabs/group-on-screen.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { changeFailureAtom } from './page-failures-atom.ts'
import { createPathSearches } from './path-searches.ts'

const searches = createPathSearches({
  isPageUsedSince: (tab, since) => rpcClient.browser.guest.isUsedSince.call({ targetId: browserTargetOf(tab), since }),
  locate: locateToOpen,
})

/**
 * Opens what the person typed above a page: a path on this computer, an address, or a web search. Returns false if nothing opens. `row` is
 * the row in which they typed it.
 */
export function useOpenWords(tab: PageTab, row: RefObject<HTMLElement | null>): (words: string) => boolean {
  const { openScreen } = useWindow()
  const { apply } = useWindowTabActions()
  const store = useStore()
  const targetId = browserTargetOf(tab.id)

  function isOnScreen() {
    const group = store.get(groupOnScreenAtom)
    return group !== undefined && selectedTabIn(store.get(windowTabsAtom), group)?.id === tab.id
  }
  async function show(located: LocatedTypedPath, { typed }: TypedPath) {
    const place = isOnScreen() ? {} : { newTab: true, behind: true }
    switch (located.kind) {
      case 'file': {
        const href = fileHref(located.path)
        // A page with a strip tab of its own can't be replaced by a file.
        if (isSiteGroup(tab.group ?? '')) return openScreen(href, place)
        if (!(await mayLeavePage(targetId))) return undefined
        return apply((state) => replaceTab(state, tab.id, visitInTab(tab, { id: newScreenId(), kind: 'screen', href })))
      }
      case 'folder':
      case 'refused':
        return openScreen(folderHref(located.path), place)
      case 'missing':
      case 'failed':
        return store.set(changeFailureAtom, targetId, (before) => {
          const below = before?.typed === undefined ? before : before.below
          return { located, targetId, typed, url: typed, ...(below && { below }) }
        })
    }
  }
  async function openPath(path: TypedPath) {
    const guest = getGuest(targetId)
    const located = await searches.find({
      tab: tab.id,
      path,
      area: row.current?.parentElement,
      onOtherAddress: (call) => guest?.on('did-start-loading', ({ url }) => url !== guest.url() && call()),
    })
    if (located) await show(located, path)
  }

  return (words) => {
    const path = typedPathHere(words)
    if (path) {
      void openPath(path)
      return true
    }
    searches.cancel(tab.id)
    const url = resolveUrlOrSearch(words)
    if (url === undefined) return false
    lateBrowserTabs.now()?.navigateTab(tab.id, url)
    return true
  }
}
