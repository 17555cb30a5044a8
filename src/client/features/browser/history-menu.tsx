import { History } from 'lucide-react'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS } from '../../../shared/shortcuts.ts'
import { useRecentPages } from '../../common/pages/use-browser-history.ts'
import { formatAcceleratorText } from '../../kit/tools/format-accelerator.ts'
import { Favicon } from '../../common/links/site-icon.tsx'
import {
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuShortcut,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../kit/ui/dropdown-menu.tsx'
import { useWindow } from '../../common/tabs/context.ts'
import { nameOfPage } from '../../common/pages/page-place.tsx'

const SHOWN = 12

/** The submenu of recently visited pages in a page's menu. `onOpen` opens one in the same tab. */
export const BrowserHistoryMenu = ({ onOpen }: { onOpen: (url: string) => void }) => (
  <DropdownMenuSub>
    <DropdownMenuSubTrigger>
      <History absoluteStrokeWidth size={16} strokeWidth={1.5} />
      History
    </DropdownMenuSubTrigger>
    <DropdownMenuSubContent className="max-w-80 min-w-56">
      <Rows onOpen={onOpen} />
    </DropdownMenuSubContent>
  </DropdownMenuSub>
)

/** Rendered only while the submenu is open, so that the history isn't loaded before. */
function Rows({ onOpen }: { onOpen: (url: string) => void }) {
  const pages = useRecentPages({ limit: SHOWN })
  return (
    <>
      <DropdownMenuLabel className="text-muted-foreground">Recent pages</DropdownMenuLabel>
      {!pages.length && <DropdownMenuItem disabled>No pages yet</DropdownMenuItem>}
      {pages.map(({ title, url }) => (
        <DropdownMenuItem key={url} onSelect={() => onOpen(url)}>
          <Favicon className="shrink-0" hasTooltip={false} url={url} />
          <span className="truncate">{title ?? nameOfPage(url)}</span>
        </DropdownMenuItem>
      ))}
      <FullHistoryItem />
    </>
  )
}

function FullHistoryItem() {
  const { openScreen } = useWindow()
  return (
    <>
      <DropdownMenuSeparator />
      <DropdownMenuItem onSelect={() => openScreen(`${SCREEN_ROUTES.activity}?show=pages`, { newTab: true })}>
        Show full history
        <DropdownMenuShortcut>
          {formatAcceleratorText(resolveAccelerator(WINDOW_SHORTCUTS.showActivity.accelerator, isMacOS()))}
        </DropdownMenuShortcut>
      </DropdownMenuItem>
    </>
  )
}
