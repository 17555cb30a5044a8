import { useStore } from 'jotai'
import { useEffect } from 'react'
import { fileHref } from '../../../../shared/screen-routes.ts'
import { ownerOfHostGroup } from '../../../../shared/tab-groups.ts'
import { getGuest, onGuestChanged } from '../../../common/pages/pool.ts'
import { fileTabWalked, pageTakesOver } from '../../../common/tabs/model/group-model.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { hostsOfGroup } from '../panel/page-hosts.ts'
import { hostLoads, takeHostLoad } from './host-loads.ts'
import { isPageFile, undrawnHostedStep } from './hosted-pages.ts'

/** Lets a hidden tab at an HTML file follow its page, which an agent may be driving. Use it once per window. */
export function useUndrawnHostedSteps(): void {
  const store = useStore()
  const { apply } = useWindowTabActions()
  useEffect(
    () =>
      onGuestChanged((page) => {
        const { tabs } = store.get(windowTabsAtom)
        const group = tabs.find(({ id }) => id === page)?.group
        const guest = getGuest(page)
        const url = guest?.url()
        if (!guest || !url || group === undefined || ownerOfHostGroup(group) === undefined || hostsOfGroup.has(group)) return
        // The page is still loading the file that its tab showed last.
        if (hostLoads.has(page)) return takeHostLoad(guest)
        const found = undrawnHostedStep({ pageId: page, tabs, url })
        if (!found) return
        const { owner, step } = found
        apply((state) =>
          step.kind === 'site'
            ? pageTakesOver(state, { page, tab: owner, url: step.url })
            : fileTabWalked(state, owner, { href: fileHref(step.path), replace: isPageFile(step.path) }),
        )
      }),
    [apply, store],
  )
}
