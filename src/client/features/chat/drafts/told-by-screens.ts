import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { TabsModel } from '../../../../shared/kept-tabs.ts'
import { targetKeyOf } from '../draft-context/context-item.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { viewContextOf, type TabSurface } from '../../../common/tabs/tab-surface.ts'

type Shown = { strip: Pick<TabsModel, 'selectedId' | 'tabs'>; surfaces: Readonly<Record<string, TabSurface>> }

/**
 * Returns what a screen reports about itself. If a chip only names a screen, a strip tab that shows it provides this, preferably the
 * selected one.
 */
export const toldByScreens =
  ({ strip, surfaces }: Shown) =>
  (tab: WindowTab): ViewContext | undefined => {
    if (surfaces[tab.id]) return viewContextOf(surfaces[tab.id])
    const key = targetKeyOf(tab)
    const showing = strip.tabs.filter(({ id, pathname }) => targetKeyOf({ id, kind: 'screen', href: pathname }) === key)
    const { id } = showing.find(({ id }) => id === strip.selectedId) ?? showing.at(0) ?? {}
    return id === undefined ? undefined : viewContextOf(surfaces[id] ?? {})
  }
