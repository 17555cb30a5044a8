import { useMemo, useRef } from 'react'
import { APPS_HREF } from '../../../../shared/screen-routes.ts'
import { useRecentPages } from '../../../common/pages/use-browser-history.ts'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import { PageSection } from '../../../kit/ui/page-section.tsx'
import { useWindow } from '../../../common/tabs/context.ts'
import { isOneOfSeveral } from '../apps-by-slug.ts'
import { useAskInDraft } from '../menus/use-connect-from-directory.ts'
import { useDirectory, useListedApps } from '../use-apps.ts'
import { FindApp } from './find-app.tsx'
import { AddAppMark, AppMark, MarkGrid, MarkSkeletons } from './marks.tsx'
import { type PageInApp, pagesInApps } from './pages-in-apps.ts'
import { RelativeTime } from '../../../kit/hooks/use-relative-time.tsx'
import { PageContextMenu } from '../../../common/pages/page-menu.tsx'
import { shownAddress } from '../../../common/links/page-address.ts'
import { usePageClicks } from '../../../common/pages/use-page-clicks.ts'
import { AppIcon } from '../app-icon.tsx'

/** How many recently visited pages are searched, and how many of them are shown. */
const PAGES = { searched: 300, shown: 5 }

type AppsHomeProps = {
  onOpenApp: (slug: string) => void
  /** Opens a page of an app in place of this screen. */
  onOpenPage: (url: string) => void
  /** Whether the directory is also shown here. */
  showsConnect: boolean
}

/** Shows the workspace's apps, the pages last visited in them, and what else can be connected. */
export function AppsHome({ onOpenApp, onOpenPage, showsConnect }: AppsHomeProps) {
  const { openScreen } = useWindow()
  const ask = useAskInDraft()
  const [directory, listed] = [useDirectory(), useListedApps()]
  const visited = useRecentPages({ limit: PAGES.searched })
  const pages = useMemo(() => pagesInApps(visited, listed?.apps ?? [], PAGES.shown), [listed, visited])
  const field = useRef<HTMLInputElement>(null)

  function findApp() {
    if (!showsConnect) return openScreen(APPS_HREF, { newTab: true })
    field.current?.focus({ preventScroll: true })
    field.current?.scrollIntoView({ block: 'center' })
  }

  return (
    <div className="size-full scroll-fade overflow-y-auto outline-none" data-keyboard-home tabIndex={-1}>
      <div className="@container mx-auto grid w-[min(52rem,100%-3rem)] gap-7 py-6">
        <PageSection className="gap-1" title="Your apps">
          <MarkGrid>
            {listed ? (
              listed.apps.map((app) => (
                <AppMark app={app} isOneOfSeveral={isOneOfSeveral(app, listed.apps)} key={app.slug} onOpen={onOpenApp} />
              ))
            ) : (
              <Delayed>
                <MarkSkeletons />
              </Delayed>
            )}
            {listed && <AddAppMark onOpen={findApp} />}
          </MarkGrid>
          {listed?.invalid.map(({ message, slug }) => (
            <p className="text-xs wrap-anywhere text-warning-ink" key={slug}>
              Couldn’t read how “{slug}” is set up: {message}{' '}
              <button
                className="rounded-xs underline underline-offset-2 hover:text-foreground"
                onClick={() => ask(`Repair the setup of my app “${slug}”. ${message}`)}
                type="button"
              >
                Repair it
              </button>
            </p>
          ))}
        </PageSection>
        {pages.length > 0 && (
          <PageSection className="gap-1" title="Recently opened">
            <RecentPages onOpen={onOpenPage} pages={pages} />
          </PageSection>
        )}
        {showsConnect && <FindApp apps={listed?.apps ?? []} directory={directory} field={field} onOpenApp={onOpenApp} />}
      </div>
    </div>
  )
}

/** The pages that the person last visited in their apps. */
function RecentPages({ onOpen, pages }: { onOpen: (url: string) => void; pages: readonly PageInApp[] }) {
  const clicksOf = usePageClicks()
  return (
    <ul aria-label="Recently opened" className="grid min-w-0 divide-y divide-border">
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
