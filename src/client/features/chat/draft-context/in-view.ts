import { atom, useAtomValue } from 'jotai'
import { isSiteGroup } from '../../../../shared/tab-groups.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { paneOpenByGroupAtom } from '../../../common/tabs/openers/group-panes.ts'
import { selectedTabIn } from '../../../common/tabs/model/group-model.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { tabSurfaceAtom, type TabSurface } from '../../../common/tabs/tab-surface.ts'
import { groupOnScreenAtom } from '../../../common/tabs/window-tabs/group-on-screen.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import type { Finder, FinderOf } from './context-item.ts'

type Shown = {
  /** The selected strip tab. */
  strip: { id: string; pathname: string } | undefined
  group: string | undefined
  /** The selected tab beside it. */
  beside: WindowTab | undefined
  isBesideShown: boolean
}

/** What the person is looking at: the tab beside a chat if it is visible, otherwise what the strip tab shows. */
function tabInView({ beside, group, isBesideShown, strip }: Shown): WindowTab | undefined {
  if (!strip) return undefined
  const isSite = group !== undefined && isSiteGroup(group)
  return beside && (isBesideShown || isSite) ? beside : { id: strip.id, kind: 'screen', href: strip.pathname }
}

const tabInViewAtom = atom((get) => {
  const { selectedId, tabs } = get(appTabsAtom)
  const group = get(groupOnScreenAtom)
  return tabInView({
    beside: group === undefined ? undefined : selectedTabIn(get(windowTabsAtom), group),
    group,
    isBesideShown: group !== undefined && get(paneOpenByGroupAtom)[group] === true,
    strip: tabs.find(({ id }) => id === selectedId),
  })
})

/** What the window shows below its small windows, or undefined while no tab is selected. */
export const useTabInView = (): WindowTab | undefined => useAtomValue(tabInViewAtom)

/** What is selected in the tabs at Files. */
export const finderOfAtom = atom((get): FinderOf => {
  const surfaces = get(tabSurfaceAtom)
  return ({ id }) => finderIn(surfaces[id])
})

function finderIn(surface: TabSurface | undefined): Finder | undefined {
  if (!surface?.finder) return undefined
  const folder = surface.walked?.hostPath
  const selected = surface.finder.selected.map(({ kind = 'file', path }) => ({ kind, path }))
  return { selected, ...(folder !== undefined && { folder }) }
}
