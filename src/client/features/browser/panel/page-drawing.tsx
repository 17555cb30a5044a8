import { atom, useAtomValue } from 'jotai'
import { createPortal } from 'react-dom'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { ActiveTabProvider } from '../../../kit/hooks/active-tab.ts'
import { useBrowserTargets } from '../../../common/pages/use-guest.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { selectedTabIn } from '../../../common/tabs/model/group-model.ts'
import { tabSurfaceAtom } from '../../../common/tabs/tab-surface.ts'
import { groupOnScreenAtom } from '../../../common/tabs/window-tabs/group-on-screen.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { BrowserPanel } from './browser-panel.tsx'
import { pageHostsAtom, type PageHost } from './page-hosts.ts'

/** Every place where a page is drawn, by the group of the page. Surfaces request some, and the strip's selected tab provides one. */
const placesAtom = atom((get): readonly [group: string, host: PageHost][] => {
  const hosts = Object.entries(get(pageHostsAtom))
  const group = get(groupOnScreenAtom)
  const slot = get(tabSurfaceAtom)[get(appTabsAtom).selectedId ?? '']?.slot
  if (group === undefined || !(slot?.host instanceof HTMLElement)) return hosts
  return [...hosts, [group, { into: slot.host, chrome: slot.chrome === true, isActive: slot.isShown }]]
})

/** Draws the pages of the window's tabs in the places that screens request. Use it once per window. */
export function PageDrawing() {
  const places = useAtomValue(placesAtom)
  const state = useAtomValue(windowTabsAtom)
  const attached = useBrowserTargets()
  return places.map(([group, { chrome, into, isActive, layer, place, tabId }]) => {
    const tab = tabId === undefined ? selectedTabIn(state, group) : state.tabs.find(({ id }) => id === tabId)
    if (tab?.kind !== 'page') return null
    const panel = (
      <ActiveTabProvider value={{ id: tab.id, isActive }}>
        <BrowserPanel
          active={attached.has(browserTargetOf(tab.id))}
          chrome={chrome}
          tab={tab}
          {...(layer !== undefined && { layer })}
          {...(place !== undefined && { relayoutKey: place })}
        />
      </ActiveTabProvider>
    )
    return createPortal(panel, into, `${group} ${tab.id}`)
  })
}
