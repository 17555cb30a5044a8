import { useAtomValue } from 'jotai'
import { EyeOff } from 'lucide-react'
import { useId, useMemo, type ReactNode } from 'react'
import type { HistoryPage } from '../../../../shared/browser/history.ts'
import { bookmarksAtom } from '../../../common/links/bookmarks/store.ts'
import { useBrowserStartPages } from '../../../common/pages/use-browser-history.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { ContextMenuItem } from '../../../kit/ui/context-menu.tsx'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { VisitedPageRows } from '../visited-rows.tsx'
import { BookmarkTiles } from './bookmark-tiles.tsx'
import { SiteTile } from './site-tile.tsx'

const MOST_SHOWN = 8

type WebStartProps = { onOpenPage: (url: string) => void; onOpenRecent: (url: string) => void }

/** The browser's start page: bookmarks, frequent sites and recent pages. */
export function WebStart({ onOpenPage, onOpenRecent }: WebStartProps) {
  const bookmarks = useAtomValue(bookmarksAtom)
  const { failure, frequent, recent } = useBrowserStartPages(useMemo(() => bookmarks.map(({ url }) => url), [bookmarks]))
  return (
    <div className="size-full overflow-y-auto">
      <div className="mx-auto grid w-full max-w-160 gap-8 px-6 py-10">
        {bookmarks.length > 0 && (
          <Section title="Bookmarks">
            <BookmarkTiles bookmarks={bookmarks} onOpen={onOpenPage} />
          </Section>
        )}
        {frequent.length > 0 && (
          <Section title="Often visited">
            <ul aria-label="Often visited" className="grid grid-cols-[repeat(auto-fill,minmax(5.5rem,1fr))] gap-1">
              {frequent.slice(0, MOST_SHOWN).map((page) => (
                <li className="min-w-0" key={page.url}>
                  <SiteTile
                    entryItems={<HideItem page={page} />}
                    onOpen={onOpenPage}
                    url={page.url}
                    {...(page.title !== undefined && { title: page.title })}
                  />
                </li>
              ))}
            </ul>
          </Section>
        )}
        {recent.length > 0 && (
          <Section title="Recent pages">
            <VisitedPageRows label="Recent pages" onOpen={onOpenRecent} pages={recent.slice(0, MOST_SHOWN)} />
          </Section>
        )}
        {failure && (
          <p className="text-center text-base text-pretty wrap-anywhere text-muted-foreground" role="alert">
            Couldn’t load the pages you visited. {reasonOf(failure)}
          </p>
        )}
        {!failure && !bookmarks.length && !frequent.length && !recent.length && (
          <Delayed>
            <p className="pt-16 text-center text-base text-muted-foreground">Sites you visit or bookmark show up here.</p>
          </Delayed>
        )}
      </div>
    </div>
  )
}

function Section({ children, title }: { children: ReactNode; title: string }) {
  const id = useId()
  return (
    <section aria-labelledby={id} className="grid min-w-0 gap-2">
      <h2 className="px-2 text-xs font-medium text-muted-foreground" id={id}>
        {title}
      </h2>
      {children}
    </section>
  )
}

function HideItem({ page: { title, url } }: { page: HistoryPage }) {
  async function setHidden(isHidden: boolean) {
    try {
      await rpcClient.history.setFrequentHidden.call({ isHidden, url })
      if (!isHidden) return
      const undo = { label: 'Undo', onClick: () => void setHidden(false) }
      void toast('Hidden from the start page', { description: title || URL.parse(url)?.host || url, action: undo })
    } catch (cause) {
      void toast.error('Couldn’t change the start page', { cause })
    }
  }
  return (
    <ContextMenuItem onSelect={() => void setHidden(true)}>
      <EyeOff absoluteStrokeWidth size={16} strokeWidth={1.5} />
      Hide this site
    </ContextMenuItem>
  )
}
