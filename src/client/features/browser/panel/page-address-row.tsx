import { useAtomValue } from 'jotai'
import { RotateCw, Star, X } from 'lucide-react'
import { type ReactNode, useContext, useRef } from 'react'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { sendKeyboardTo } from '../../../common/pages/pool.ts'
import { useAddressOnWay, useGuest, useGuestNavigation } from '../../../common/pages/use-guest.ts'
import { NavControls } from '../../../kit/ui/nav-controls.tsx'
import { RowField } from '../../../kit/ui/row-field.tsx'
import type { OuterHistory } from '../../../common/tabs/tab-steps.ts'
import type { PageTab } from '../../../common/tabs/model/window-tab.ts'
import { Omnibar } from '../address-field/omnibar.tsx'
import { PageAddress } from '../address-field/page-address.tsx'
import { TabRowControl } from '../address-field/tab-row-control.tsx'
import { DownloadsButton } from '../downloads/downloads-button.tsx'
import { BrowserExtensionButtons } from '../extensions/browser-extension-buttons.tsx'
import { ConnectionMark } from '../guest-security/connection-mark.tsx'
import { LoadProgress } from '../../../common/pages/load-progress.tsx'
import { EditPageControl } from '../page-editor/edit-page-control.tsx'
import { PageCaptureMark } from '../page-capture-mark/page-capture-mark.tsx'
import { pageFailuresAtom } from './page-failures-atom.ts'
import { usePageSteps } from './page-steps.ts'
import { useOpenWords } from './use-open-words.ts'
import { useBookmarkChanges } from '../use-bookmark-changes.ts'
import { bookmarksAtom } from '../../../common/links/bookmarks/store.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { AskButton } from '../../documents/viewers/registry/file-comment-button.tsx'
import { WindowContext } from '../../../common/tabs/context.ts'

type PageAddressRowProps = {
  tab: PageTab
  /** The history before a page that has a strip tab of its own. */
  before?: OuterHistory
  /** Drawn at the end of the row. */
  children?: ReactNode
}

/** The row above a page: back and forward, its address, and its actions. */
export function PageAddressRow({ before, children, tab }: PageAddressRowProps) {
  const targetId = browserTargetOf(tab.id)
  const guest = useGuest(targetId)
  const { loadStage, url } = useGuestNavigation(targetId)
  const failure = useAtomValue(pageFailuresAtom)[targetId]
  const row = useRef<HTMLDivElement>(null)
  const steps = usePageSteps(tab, { before, row })
  const openWords = useOpenWords(tab, row)
  const onWay = useAddressOnWay(targetId)
  const address = onWay ?? failure?.url ?? url ?? (tab.url === 'about:blank' ? '' : (tab.url ?? ''))
  /** Whether the page below is the one at this address. */
  const isThere = address && !failure && !onWay
  const title = guest?.title() || (tab.title ?? '')
  const isLoading = loadStage !== 'idle'
  return (
    <div
      className="@container relative flex h-(--bar-height) flex-none items-center gap-0.5 border-b border-border px-1.5 text-sm select-none"
      ref={row}
    >
      <NavControls steps={steps} />
      <TabRowControl
        disabled={!guest}
        icon={isLoading ? <X /> : <RotateCw />}
        label={isLoading ? 'Stop loading' : 'Reload'}
        onClick={() => (isLoading ? guest?.stop() : guest?.reload())}
        {...(!isLoading && { chord: 'reloadPage' })}
      />
      <RowField className="mx-1" isBlank={!address}>
        <Omnibar
          className="bg-secondary"
          end={
            <>
              <PageCaptureMark targetId={targetId} />
              {isThere && <BookmarkButton title={title} url={address} />}
            </>
          }
          isOpened={tab.url === 'about:blank'}
          key={tab.id}
          location={{ kind: 'page', url: address }}
          onLeave={() => sendKeyboardTo(targetId)}
          onSite={openWords}
          onTypedPath={openWords}
          start={isThere && <ConnectionMark url={address} />}
        >
          <PageAddress url={address} />
        </Omnibar>
        <LoadProgress key={`load ${targetId}`} stage={loadStage} />
      </RowField>
      <EditPageControl tab={tab} />
      <BrowserExtensionButtons targetId={targetId} />
      {before && isThere && <PageAskButton tab={{ ...tab, url: address }} title={title || 'this page'} />}
      <DownloadsButton targetId={targetId} />
      {children}
    </div>
  )
}

function BookmarkButton({ title, url }: { title: string; url: string }) {
  const bookmarks = useAtomValue(bookmarksAtom)
  const { add, remove } = useBookmarkChanges()
  const same = bookmarks.filter((bookmark) => bookmark.url === url)
  const isKept = same.length > 0
  const toggle = () => (isKept ? remove(same) : add(bookmarks, { title, url }))
  return (
    <ToolbarTooltip label={isKept ? 'Remove from Bookmarks' : 'Add to Bookmarks'}>
      <Button aria-pressed={isKept} className="bg-transparent!" onClick={toggle} size="icon-sm" type="button" variant="ghost">
        <Star absoluteStrokeWidth className={isKept ? 'fill-current/22 text-brand-ink' : undefined} size={16} strokeWidth={1.5} />
      </Button>
    </ToolbarTooltip>
  )
}

/** Starts a draft about the visible page. Shows nothing where no draft can be opened. */
function PageAskButton({ tab, title }: { tab: PageTab; title: string }) {
  const askAboutView = useContext(WindowContext)?.askAboutView
  return askAboutView && <AskButton onAsk={() => askAboutView(tab)} title={`Ask about “${title}”`} />
}
