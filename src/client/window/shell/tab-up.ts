import { useAtomValue } from 'jotai'
import type { AppTab } from '../../../shared/kept-tabs.ts'
import type { AppRouter } from '../../common/tabs/routers/create-router.ts'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { useTabRouters } from '../tab-routers/use-tab-routers.ts'

/** The selected tab, and its router. */
export function useTabUp(): { tab: AppTab; router: AppRouter } | undefined {
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  const routers = useTabRouters(tabs)
  const tab = tabs.find(({ id }) => id === selectedId)
  const router = tab && routers.get(tab.id)
  return tab && router && { tab, router }
}
