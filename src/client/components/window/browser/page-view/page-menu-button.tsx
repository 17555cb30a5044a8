import { BrushCleaning, Ellipsis } from 'lucide-react'
import { browserTargetOf } from '../../../../../shared/browser/targets.ts'
import { openClearBrowsingData } from '../../../../atoms/clear-browsing-data-modal.ts'
import { Button } from '../../../ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../ui/dropdown-menu.tsx'
import { lateBrowserTabs } from '../../openers/browser-tabs.ts'
import type { PageTab } from '../../tab-model/window-tab.ts'
import { BrowserHistoryMenu } from '../history-menu.tsx'
import { PageMenuRows } from './page-menu-rows.tsx'

/** The menu of a page's tab, at the end of the row over it. */
export const PageMenuButton = ({ tab }: { tab: PageTab }) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button aria-label="Actions for this page" size="icon" type="button" variant="ghost-toolbar">
        <Ellipsis size={16} strokeWidth={2} />
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">
      <PageMenuRows targetId={browserTargetOf(tab.id)} />
      <DropdownMenuSeparator />
      <BrowserHistoryMenu onOpen={(url) => lateBrowserTabs.now()?.navigateTab(tab.id, url)} />
      <DropdownMenuItem onClick={openClearBrowsingData}>
        <BrushCleaning absoluteStrokeWidth size={16} strokeWidth={1.5} />
        Clear browsing data
      </DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
)
