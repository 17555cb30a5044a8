import { AppWindow, TriangleAlert } from 'lucide-react'
import { useAtomValue, useSetAtom } from 'jotai'
import { useEffect, useLayoutEffect, useState } from 'react'
import { type BrowserTargetId, browserTargetOf } from '../../../../shared/browser/targets.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { useGuest } from '../../../common/pages/use-guest.ts'
import { locateTypedPath, typedPathHere } from '../../../common/files/typed-path/locate-typed-path.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { mapTab } from '../../../common/tabs/model/group-model.ts'
import type { PageTab } from '../../../common/tabs/model/window-tab.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { PageQuestions } from '../guest-security/page-questions.tsx'
import { useKeptPicture } from '../../../common/pages/pictures/use-page-picture.ts'
import { PageFind } from '../page-view/page-find.tsx'
import { FailedPage } from './failed-page.tsx'
import { UnsentTextNote } from './unsent-text-note.tsx'
import { PageAddressRow } from './page-address-row.tsx'
import { watchFailures } from './page-failure.ts'
import { changeFailureAtom, pageFailuresAtom } from './page-failures-atom.ts'
import { PageNotice } from './page-notice.tsx'
import { useOpenPage } from './use-open-page.ts'
import { usePaintedPage } from './use-painted-page.ts'
import { registerFocusStandIn } from '../../../common/pages/pool.ts'
import { focusQuietly } from '../../../kit/keyboard-focus/focus-quietly.ts'

type BrowserPanelProps = {
  tab: PageTab
  /** The page is in this window and can be driven. */
  active: boolean
  /** Shows the browser's own bar above the page. */
  chrome: boolean
  className?: string
  /** 0 is for the window's panes. Higher layers are above them. */
  layer?: number
  /** Change this when the panel has moved. */
  relayoutKey?: string | number
}

/** Shows a tab's page, or a notice in its place. */
export function BrowserPanel({ active, chrome, className, layer = 0, relayoutKey, tab }: BrowserPanelProps) {
  const targetId = browserTargetOf(tab.id)
  const isVisible = useIsActiveTab()
  const guest = useGuest(targetId)
  const [place, setPlace] = useState<HTMLElement | null>(null)
  const isNew = tab.openedAt === undefined
  const { openHere, standing } = useOpenPage({ isAttached: active, isNew, isVisible, restoreUrl: tab.url, targetId })
  const failure = useAtomValue(pageFailuresAtom)[targetId]
  const changeFailure = useSetAtom(changeFailureAtom)
  const { apply } = useWindowTabActions()

  useEffect(() => {
    if (active && isNew) apply((state) => mapTab(state, tab.id, (now) => ({ ...now, openedAt: Date.now() })))
  }, [active, apply, isNew, tab.id])

  useEffect(() => {
    if (!guest) return undefined
    return watchFailures({
      guest,
      change: (change) => changeFailure(targetId, change),
      lastLoad: () => rpcClient.browser.lastLoad.call({ targetId }),
      locate(url) {
        const path = typedPathHere(url)
        return path && locateTypedPath(path)
      },
    })
  }, [changeFailure, guest, targetId])

  const picture = useKeptPicture(tab.id, targetId, isVisible ? tab.url : undefined)
  usePaintedPage(place, {
    isShown: isVisible && standing === 'here' && !failure && picture === undefined,
    layer,
    targetId,
    ...(relayoutKey !== undefined && { place: relayoutKey }),
  })
  useNoticeKeyboard(place, targetId, isVisible && (standing === 'here' ? failure : standing))

  return (
    <section aria-label="Page" className={cn('flex size-full flex-col', className)} data-find-surface="">
      {chrome && <PageAddressRow tab={tab} />}
      {standing === 'here' && isVisible && !failure && <UnsentTextNote targetId={targetId} />}
      <div className="relative min-h-0 flex-1" ref={setPlace}>
        {standing === 'here' && !failure && picture !== undefined && (
          <div className="absolute inset-0 overflow-hidden" data-slot="kept-picture">
            <img alt="" className="w-full" draggable={false} src={picture} />
          </div>
        )}
        {standing === 'crashed' && <CrashedPageNotice onReload={openHere} />}
        {standing === 'elsewhere' && (
          <PageNotice heading="This page is open in another window" icon={<AppWindow />} text="It can be in one window at a time.">
            <Button onClick={openHere} size="sm" type="button" variant="outline">
              Show it here
            </Button>
          </PageNotice>
        )}
        {standing === 'here' && failure && <FailedPage failure={failure} guest={guest} />}
        {standing === 'here' && isVisible && !failure && guest && <PageFind guest={guest} key={targetId} />}
        {standing === 'here' && isVisible && place && <PageQuestions layer={layer} place={place} targetId={targetId} />}
      </div>
    </section>
  )
}

/** Shown for a page that disappeared each time it was opened. */
const CrashedPageNotice = ({ onReload }: { onReload: () => void }) => (
  <PageNotice
    heading="This page crashed"
    icon={<TriangleAlert />}
    text="Something went wrong while showing it. Reloading usually brings it back."
  >
    <Button onClick={onReload} size="sm" type="button" variant="outline">
      Reload
    </Button>
  </PageNotice>
)

/** Moves the focus from a page to the first button of the notice that replaces it. `notice` identifies the notice, if there is one. */
function useNoticeKeyboard(place: HTMLElement | null, targetId: BrowserTargetId, notice: unknown): void {
  useLayoutEffect(() => {
    if (!place || !notice) return undefined
    const leave = registerFocusStandIn(targetId, () => {
      const shown = place.querySelector<HTMLElement>('[data-slot=page-notice]')
      const home = shown?.querySelector('button') ?? shown
      if (home) focusQuietly(home)
    })
    return () => leave(place.contains(document.activeElement))
  }, [notice, place, targetId])
}
