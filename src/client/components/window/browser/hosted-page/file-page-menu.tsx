import { useAtomValue } from 'jotai'
import { browserTargetOf } from '../../../../../shared/browser/targets.ts'
import { useSurfaceTabId } from '../../tab-surface.ts'
import { windowTabsAtom } from '../../use-window-tabs/window-tabs-atom.ts'
import { PageMenuRows } from '../page-view/page-menu-rows.tsx'
import { hostedPageOf } from './hosted-pages.ts'

/** What the menu of a file offers while the caller's tab draws it as its page. */
export function FilePageMenu() {
  const { tabs } = useAtomValue(windowTabsAtom)
  const page = hostedPageOf(tabs, useSurfaceTabId() ?? '')
  return page && <PageMenuRows targetId={browserTargetOf(page.id)} />
}
