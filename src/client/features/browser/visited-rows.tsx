/*
 * Draws a list of visited pages as buttons with icon, name, address and time. The rows hold no
 * state of their own: what they show comes from the pages passed in, a click goes through the
 * shared click handling with the caller's open function, and the context menu gets an item that
 * removes the page from the history. A row therefore stays until the caller passes a list without
 * it.
 */
import { History } from 'lucide-react'
import type { HistoryPage } from '../../../shared/browser/history.ts'
import { removeFromHistory } from '../../common/pages/use-browser-history.ts'
import { RelativeTime } from '../../kit/hooks/use-relative-time.tsx'
import { Favicon } from '../../common/links/site-icon.tsx'
import { ContextMenuItem } from '../../kit/ui/context-menu.tsx'
import { PageContextMenu } from '../../common/pages/page-menu.tsx'
import { nameOfPage, PagePlace } from '../../common/pages/page-place.tsx'
import { PageTooltip } from './page-tooltip.tsx'
import { usePageClicks } from '../../common/pages/use-page-clicks.ts'

/**
 * The address is the key of a row, so each address may occur only once in the pages. A page may
 * lack a title; its row is then named after its address.
 */
type VisitedPageRowsProps = { label: string; onOpen: (url: string) => void; pages: readonly HistoryPage[] }

/** Rows of visited pages, each with the time of the last visit. */
export function VisitedPageRows({ label, onOpen, pages }: VisitedPageRowsProps) {
  // Called once for the whole list, because a hook can't be called inside the loop. The function
  // it returns makes the handlers of each row.
  const clicksOf = usePageClicks()
  return (
    <ul aria-label={label} className="grid min-w-0">
      {pages.map(({ title, url, visitedAt }) => (
        <li className="min-w-0" key={url}>
          <PageContextMenu entryItems={<RemoveItem url={url} />} onOpen={onOpen} url={url}>
            <PageTooltip title={title} url={url}>
              <button
                className="flex h-7.5 w-full min-w-0 items-center gap-2 rounded-sm px-2 text-left text-sm select-none hover:bg-accent data-popup-open:bg-accent"
                type="button"
                {...clicksOf(url, onOpen)}
              >
                <Favicon className="shrink-0" hasTooltip={false} url={url} />
                <span className="min-w-0 shrink truncate" dir="auto">
                  {title ?? nameOfPage(url)}
                </span>
                {/* If the title is long, the address shrinks first. */}
                <span className="min-w-0 flex-1 shrink-999 truncate text-xs text-muted-foreground">
                  <PagePlace isNamed={title !== undefined} url={url} />
                </span>
                <RelativeTime className="shrink-0 text-xs text-muted-foreground tabular-nums" date={visitedAt} tooltip={false} />
              </button>
            </PageTooltip>
          </PageContextMenu>
        </li>
      ))}
    </ul>
  )
}

const RemoveItem = ({ url }: { url: string }) => (
  <ContextMenuItem onSelect={() => removeFromHistory(url)} variant="destructive">
    <History absoluteStrokeWidth size={16} strokeWidth={1.5} />
    Remove from history
  </ContextMenuItem>
)
