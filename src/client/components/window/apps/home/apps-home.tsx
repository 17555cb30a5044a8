/*
 * Lays out the home page of the workspace's apps: their marks, then pages lately seen in them,
 * then the directory where the caller wants it. The list of apps feeds all three sections, and
 * each copes with its not being there yet. Opening an app or a page is left to the caller, while
 * finding a new app and asking for a repair are handled here.
 */
import { useMemo, useRef } from 'react'
import { APPS_HREF } from '../../../../../shared/screen-routes.ts'
import { useRecentPages } from '../../../../hooks/use-browser-history.ts'
import { Delayed } from '../../../ui/delayed.tsx'
import { PageSection } from '../../../ui/page-section.tsx'
import { useWindow } from '../../context.ts'
import { isOneOfSeveral } from '../apps-by-slug.ts'
import { useAskInDraft } from '../menus/use-connect-from-directory.ts'
import { useDirectory, useListedApps } from '../use-apps.ts'
import { FindApp } from './find-app.tsx'
import { AddAppMark, AppMark, MarkGrid, MarkSkeletons } from './marks.tsx'
import { pagesInApps } from './pages-in-apps.ts'
import { RecentPages } from './recent-pages.tsx'

/** How far back pages are looked through, and how many are shown. */
const PAGES = { searched: 300, shown: 5 }

type AppsHomeProps = {
  onOpenApp: (slug: string) => void
  /** A page of an app, in the place of this one. */
  onOpenPage: (url: string) => void
  /** Whether the directory stands here too. */
  showsConnect: boolean
}

/** The workspace's apps, what was last seen in them, and what else can be connected. */
export function AppsHome({ onOpenApp, onOpenPage, showsConnect }: AppsHomeProps) {
  const { openScreen } = useWindow()
  const ask = useAskInDraft()
  const [directory, listed] = [useDirectory(), useListedApps()]
  const visited = useRecentPages({ limit: PAGES.searched })
  // Looks through up to 300 visited pages to show at most 5. The dependency is `listed` itself,
  // since `listed?.apps ?? []` makes a new array on each render while the list is missing, which
  // would defeat the memo.
  const pages = useMemo(() => pagesInApps(visited, listed?.apps ?? [], PAGES.shown), [listed, visited])
  // Held here because the add button and the search field stand in different children: `findApp`
  // uses the ref that `FindApp` is given.
  const field = useRef<HTMLInputElement>(null)

  function findApp() {
    if (!showsConnect) return openScreen(APPS_HREF, { newTab: true })
    // Focusing would scroll the page by itself, so that is held off and the next line alone
    // decides where the field comes to rest.
    field.current?.focus({ preventScroll: true })
    field.current?.scrollIntoView({ block: 'center' })
  }

  // `tabIndex={-1}` lets code focus the scrolling area without making it a stop for the Tab key.
  // The add button waits for the list, so it doesn't stand beside the skeletons.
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
                Have it repaired
              </button>
            </p>
          ))}
        </PageSection>
        {pages.length > 0 && (
          <PageSection className="gap-1" title="Open lately">
            <RecentPages onOpen={onOpenPage} pages={pages} />
          </PageSection>
        )}
        {showsConnect && <FindApp apps={listed?.apps ?? []} directory={directory} field={field} onOpenApp={onOpenApp} />}
      </div>
    </div>
  )
}
