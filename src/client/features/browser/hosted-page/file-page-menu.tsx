import { useAtomValue } from 'jotai'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { useSurfaceTabId } from '../../../common/tabs/tab-surface.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { PageMenuRows } from '../page-view/page-menu-rows.tsx'
import { hostedPageOf } from './hosted-pages.ts'

/** The entries that a file's menu gets while the file is shown as a page. */
export function FilePageMenu() {
  const { tabs } = useAtomValue(windowTabsAtom)
  const page = hostedPageOf(tabs, useSurfaceTabId() ?? '')
  return page && <PageMenuRows targetId={browserTargetOf(page.id)} />
}
