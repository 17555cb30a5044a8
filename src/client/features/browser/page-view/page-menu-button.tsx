import { windowKeys } from '@tesselwick/desktop/page/window-keys.ts'
import { useAtomValue } from 'jotai'
import { BrushCleaning, Ellipsis } from 'lucide-react'
import { useRef } from 'react'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { openClearBrowsingData } from '../../../common/modals/clear-browsing-data-modal.ts'
import { useGuestNavigation } from '../../../common/pages/use-guest.ts'
import { OpenInAppMenuItems } from '../../documents/open-elsewhere/open-in-app-menu-items.tsx'
import { keyboardHolder } from '../../../kit/keyboard-focus/person-writes.ts'
import { Button } from '../../../kit/ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../kit/ui/dropdown-menu.tsx'
import { dropdownMenuComponents } from '../../../kit/ui/menu-components.ts'
import { lateBrowserTabs } from '../../../common/tabs/openers/browser-tabs.ts'
import type { PageTab } from '../../../common/tabs/model/window-tab.ts'
import { openInAppTargetOf } from '../address-field/location-words.ts'
import { BrowserHistoryMenu } from '../history-menu.tsx'
import { pageFailuresAtom } from '../panel/page-failures-atom.ts'
import { PageMenuRows } from './page-menu-rows.tsx'

/** The button for a page's menu, at the end of the row above it. */
export function PageMenuButton({ tab }: { tab: PageTab }) {
  /** The page in which the person was when they opened the menu. They go on there, unless what they choose takes the keyboard. */
  const from = useRef<HTMLElement>(undefined)
  return (
    <DropdownMenu
      onOpenChange={(isOpen, { reason }) => {
        if (isOpen) from.current = windowKeys().guest()
        else if (reason === 'item-press') from.current = undefined
      }}
    >
      <DropdownMenuTrigger asChild>
        <Button aria-label="Actions for this page" size="icon" type="button" variant="ghost-toolbar">
          <Ellipsis size={16} strokeWidth={2} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="end"
        onCloseAutoFocus={(event) => {
          event.preventDefault()
          // By now, they may have clicked elsewhere.
          const holder = keyboardHolder()
          if (from.current && (!holder || holder.closest('[role=menu]'))) windowKeys().lead(from.current)
        }}
      >
        <PageMenuRows targetId={browserTargetOf(tab.id)} />
        <OpenElsewhere tab={tab} />
        <DropdownMenuSeparator />
        <BrowserHistoryMenu onOpen={(url) => lateBrowserTabs.now()?.navigateTab(tab.id, url)} />
        <DropdownMenuItem onClick={openClearBrowsingData}>
          <BrushCleaning absoluteStrokeWidth size={16} strokeWidth={1.5} />
          Clear browsing data…
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** Opens the page in the person's other browser, even if it failed to load in this one. */
function OpenElsewhere({ tab }: { tab: PageTab }) {
  const targetId = browserTargetOf(tab.id)
  const { url } = useGuestNavigation(targetId)
  const failed = useAtomValue(pageFailuresAtom)[targetId]?.load
  const target = openInAppTargetOf({ kind: 'page', url: failed?.url ?? url ?? tab.url ?? '' })
  return target && <OpenInAppMenuItems menuComponents={dropdownMenuComponents} target={target} />
}
