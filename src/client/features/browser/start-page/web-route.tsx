import { useTabSurface } from '../../../common/tabs/tab-surface.ts'
import { lateBrowserTabs } from '../../../common/tabs/openers/browser-tabs.ts'
import { useGroupTab } from '../../../common/tabs/group-tab.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { BrowserStartControls } from './browser-start-controls.tsx'
import { WebStart } from './web-start.tsx'

const HOME = { screen: 'home' }

/** The browser's start screen in a tab. A chosen page replaces it. */
export function WebRoute() {
  const tab = useGroupTab()
  const { openPage } = useWindow()
  useTabSurface('view', tab ? null : HOME)
  const open = (url: string) => {
    if (tab) lateBrowserTabs.whenThere(() => lateBrowserTabs.now()?.pageInPlaceOf(tab, url))
    else openPage(url)
  }
  return (
    <>
      <BrowserStartControls onOpenPage={open} />
      <WebStart onOpenPage={open} />
    </>
  )
}
