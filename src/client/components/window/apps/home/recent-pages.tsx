/*
 * Draws visited pages as a list of full-width buttons, each with its app's icon, its title and how
 * long ago it was seen. A row's click handlers and its context menu are given the same address and
 * the same `onOpen`.
 */
import { RelativeTime } from '../../../../hooks/use-relative-time.tsx'
import { PageContextMenu } from '../../browser/page-menu.tsx'
import { shownAddress } from '../../browser/page-address.ts'
import { usePageClicks } from '../../browser/use-page-clicks.ts'
import { AppIcon } from '../app-icon.tsx'
import type { PageInApp } from './pages-in-apps.ts'

/** Pages that the person last saw in their apps. */
export function RecentPages({ onOpen, pages }: { onOpen: (url: string) => void; pages: readonly PageInApp[] }) {
  // Hooks can't be called inside the loop below, so this one is called once and gives a function
  // that makes the handlers for each row.
  const clicksOf = usePageClicks()
  // The address is the row's key, so `pages` must hold each address once. The handlers are spread
  // last, so a `title` or `type` among them would win over those set here.
  return (
    <ul aria-label="Open lately" className="grid min-w-0 divide-y divide-border">
      {pages.map(({ app, page: { title, url, visitedAt } }) => (
        <li className="min-w-0" key={url}>
          <PageContextMenu onOpen={onOpen} url={url}>
            <button
              className="-mx-2 flex h-9 w-[calc(100%+1rem)] min-w-0 items-center gap-2.5 rounded-sm px-2 text-left text-sm select-none hover:bg-accent data-popup-open:bg-accent"
              title={shownAddress(url)}
              type="button"
              {...clicksOf(url, onOpen)}
            >
              <AppIcon icon={app.icon} name={app.name} site={app.site} size="sm" />
              <span className="min-w-0 flex-1 truncate" dir="auto">
                {title ?? shownAddress(url)}
              </span>
              <span className="max-w-2/5 flex-none truncate text-xs text-muted-foreground tabular-nums">
                {app.name} · <RelativeTime date={visitedAt} tooltip={false} />
              </span>
            </button>
          </PageContextMenu>
        </li>
      ))}
    </ul>
  )
}
