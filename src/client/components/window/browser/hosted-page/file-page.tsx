/*
 * Puts an empty box into the caller's tab and offers it as the place for the page of that tab's
 * host group. The group comes from the tab's id, and the page is found in the window's tabs by
 * that group, so the target stays undefined until such a tab exists. While the tab is active, an
 * effect asks for the page at the file. Moves beyond the file go out through onStep, and the
 * page's back and forward state goes to the tab surface.
 */
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { useAtomValue } from 'jotai'
import { useEffect, useMemo } from 'react'
import { createPortal } from 'react-dom'
import { browserTargetOf, type BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { hostGroupOf } from '../../../../../shared/tab-groups.ts'
import { useIsActiveTab } from '../../../../hooks/active-tab.ts'
import { useElement } from '../../../../hooks/use-element.ts'
import { goGuest, useGuestNavigation } from '../../../../lib/guest-pool/use-guest.ts'
import { useOwnHistory } from '../../commands/own-history.ts'
import { useIsFloating } from '../../compose-windows/floating.ts'
import { lateBrowserTabs } from '../../openers/browser-tabs.ts'
import { useRowOfScreen } from '../../row-slots.ts'
import { useGroupTab } from '../../tab-content/group-tab.ts'
import { useSurfaceTabId, useTabSurface } from '../../tab-surface.ts'
import type { Direction } from '../../tab-steps.ts'
import { windowTabsAtom } from '../../use-window-tabs/window-tabs-atom.ts'
import { PageCaptureMark } from '../page-capture-mark/page-capture-mark.tsx'
import { FLOATING_LAYER, usePageHost } from '../panel/page-hosts.ts'
import { hostedPageOf, type HostedStep } from './hosted-pages.ts'
import { useHostedPageNavigation } from './use-hosted-page-navigation.ts'

type FilePageProps = {
  hostPath: string
  /** Something lies over the whole of it. */
  isCovered: boolean
  /** Takes what the page does beyond its file. */
  onStep: (step: HostedStep) => void
}

/** An HTML file as its page, drawn by the window over the caller's place. It stays with the caller's tab, whatever that shows next. */
export function FilePage({ hostPath, isCovered, onStep }: FilePageProps) {
  const owner = useSurfaceTabId() ?? ''
  const group = hostGroupOf(owner)
  const fileUrl = fileUrlOf(hostPath)
  const isUp = useIsActiveTab()
  const isFloating = useIsFloating()
  const [place, placeRef] = useElement()
  const page = hostedPageOf(useAtomValue(windowTabsAtom).tabs, owner)
  const target = page && browserTargetOf(page.id)
  // No place is offered before the box is mounted or while it is covered. The box itself stays
  // mounted under a cover, so the place can be offered again at once.
  usePageHost(group, place && !isCovered ? { into: place, isActive: isUp, ...(isFloating && { layer: FLOATING_LAYER }) } : undefined)
  usePageAtFile({ fileUrl, isUp, owner })
  useHostedPageNavigation({ fileUrl, onStep, target })
  useHistoryToldToTab(target, place)
  const field = useRowOfScreen()?.field
  return (
    <>
      <div className="absolute inset-0" ref={placeRef} />
      {target !== undefined && field && createPortal(<PageCaptureMark targetId={target} />, field)}
    </>
  )
}

/** The page is there as soon as somebody looks. */
function usePageAtFile({ fileUrl, isUp, owner }: { fileUrl: string; isUp: boolean; owner: string }): void {
  useEffect(() => {
    if (!isUp) return undefined
    // The browser tabs may arrive after this effect was cleaned up. The flag then keeps a late
    // callback from asking for a file that the tab has left.
    let isOver = false
    lateBrowserTabs.whenThere(() => !isOver && lateBrowserTabs.now()?.pageAtFile(fileUrl, owner))
    return () => void (isOver = true)
  }, [fileUrl, isUp, owner])
}

/** The arrows over the tab step the page first. */
function useHistoryToldToTab(target: BrowserTargetId | undefined, place: HTMLElement | null): void {
  const isUp = useIsActiveTab()
  const { canGoBack, canGoForward } = useGuestNavigation(target)
  // Stays the same function until the target changes, so the history object below is renewed only
  // with the target or one of the two flags. Without a target it answers false.
  const go = useMemo(() => (direction: Direction) => target !== undefined && goGuest(target, direction), [target])
  const history = useMemo(() => ({ canGoBack, canGoForward, go }), [canGoBack, canGoForward, go])
  useTabSurface('pageHistory', target === undefined ? null : history)
  // Beside a chat the tab steps, through the page first.
  const isBesideChat = useGroupTab() !== undefined
  // The anchor is the nearest enclosing file pane, or the box itself where there is none.
  useOwnHistory({ anchor: () => place?.closest('[data-file-pane]') ?? place, isOnScreen: () => isUp && !isBesideChat, step: go })
}
