import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { useAtomValue, useStore } from 'jotai'
import { useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { createPortal } from 'react-dom'
import { type BrowserTargetId, browserTargetOf } from '../../../../shared/browser/targets.ts'
import { hostGroupOf } from '../../../../shared/tab-groups.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { useElement } from '../../../kit/hooks/use-element.ts'
import { mayLeavePage } from '../../../common/pages/may-leave.ts'
import { getGuest } from '../../../common/pages/pool.ts'
import { goGuest, useGuest, useGuestNavigation } from '../../../common/pages/use-guest.ts'
import { useOwnHistory } from '../../../common/tabs/own-history.ts'
import { useIsFloating } from '../../../common/tabs/floating.ts'
import { lateBrowserTabs } from '../../../common/tabs/openers/browser-tabs.ts'
import { useRowOfScreen } from '../../../common/tabs/row-slots.ts'
import { useGroupTab } from '../../../common/tabs/group-tab.ts'
import { useSurfaceTabId, useTabSurface } from '../../../common/tabs/tab-surface.ts'
import type { Direction } from '../../../common/tabs/tab-steps.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { PageCaptureMark } from '../page-capture-mark/page-capture-mark.tsx'
import { FLOATING_LAYER, usePageHost } from '../panel/page-hosts.ts'
import { hostedPageOf, hostedPageStep, type HostedStep } from './hosted-pages.ts'
import { useStepsOfPage } from '../panel/page-steps.ts'
import { usePagePlace } from '../panel/use-page-place.ts'
import { hostLoads, takeHostLoad } from './host-loads.ts'

type FilePageProps = {
  hostPath: string
  /** Something covers the whole page. */
  isCovered: boolean
  /** Called when the page leaves its file. */
  onStep: (step: HostedStep) => void
}

/**
 * Shows an HTML file as a page. The window draws the page over this element. The page belongs to the caller's tab, and stays when the tab
 * shows something else.
 */
export function FilePage({ hostPath, isCovered, onStep }: FilePageProps) {
  const owner = useSurfaceTabId() ?? ''
  const group = hostGroupOf(owner)
  const fileUrl = fileUrlOf(hostPath)
  const isUp = useIsActiveTab()
  const isFloating = useIsFloating()
  const [place, placeRef] = useElement()
  const page = hostedPageOf(useAtomValue(windowTabsAtom).tabs, owner)
  const target = page && browserTargetOf(page.id)
  usePageHost(group, place && !isCovered ? { into: place, isActive: isUp, ...(isFloating && { layer: FLOATING_LAYER }) } : undefined)
  usePagePlace(place, target)
  usePageAtFile({ fileUrl, isUp, onStep, owner })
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

type PageAtFile = Pick<FilePageProps, 'onStep'> & { fileUrl: string; isUp: boolean; owner: string }

/**
 * Creates the page as soon as the tab is visible, or leads it to the file. If the person wants to stay because of what they entered in the
 * page, the tab returns to the page's file.
 */
function usePageAtFile({ fileUrl, isUp, onStep, owner }: PageAtFile): void {
  const store = useStore()
  const stay = useEffectEvent(onStep)
  useEffect(() => {
    if (!isUp) return undefined
    let isOver = false
    const show = () => !isOver && lateBrowserTabs.now()?.pageAtFile(fileUrl, owner)
    lateBrowserTabs.whenThere(() => {
      const page = hostedPageOf(store.get(windowTabsAtom).tabs, owner)
      const target = page && browserTargetOf(page.id)
      const shown = target && !hostLoads.has(target) && getGuest(target)?.url()
      const left = shown ? hostedPageStep(shown, fileUrl) && hostPathOfFileUrl(shown) : undefined
      if (!target || left === undefined) return show()
      return void mayLeavePage(target).then((isLeft) => (isLeft ? show() : !isOver && stay({ kind: 'file', path: left })))
    })
    return () => void (isOver = true)
  }, [fileUrl, isUp, owner, store])
}

/** Lets the tab's back and forward buttons step through the page's history first. */
function useHistoryToldToTab(target: BrowserTargetId | undefined, place: HTMLElement | null): void {
  const isUp = useIsActiveTab()
  const { canGoBack, canGoForward } = useGuestNavigation(target)
  const go = useMemo(() => (direction: Direction) => target !== undefined && goGuest(target, direction), [target])
  const history = useMemo(() => ({ canGoBack, canGoForward, go }), [canGoBack, canGoForward, go])
  useTabSurface('pageHistory', target === undefined ? null : history)
  // Beside a chat, the tab itself handles these steps, and goes through the page's history first.
  const isBesideChat = useGroupTab() !== undefined
  useOwnHistory({ anchor: () => place?.closest('[data-file-pane]') ?? place, isOnScreen: () => isUp && !isBesideChat, step: go })
}

type HostedPage = {
  target: BrowserTargetId | undefined
  /** The address of the file that the tab shows now. */
  fileUrl: string | undefined
  onStep: (step: HostedStep) => void
}

/** Tells a tab when the page drawn in it leaves the tab's file. */
function useHostedPageNavigation({ fileUrl, onStep, target }: HostedPage): void {
  const guest = useGuest(target)
  const shown = useRef<string>(undefined)
  const navigated = useEffectEvent(() => {
    if (!guest || fileUrl === undefined) return
    const address = guest.url()
    const before = shown.current
    shown.current = address
    if (hostLoads.has(guest.targetId)) return takeHostLoad(guest)
    const step = hostedPageStep(address, fileUrl)
    // A page that only loads again goes nowhere, even if its tab is about to lead it to another file.
    if (!step || (before !== undefined && !hostedPageStep(address, before))) return
    // The steps before a site belong to the tab's own history.
    if (step.kind === 'site') guest.clearHistory()
    onStep(step)
  })
  useEffect(() => {
    shown.current = guest?.url()
    // The load may have finished before anybody listened.
    if (guest) takeHostLoad(guest)
    return guest?.on('did-navigate', () => navigated())
  }, [guest])
  useStepsOfPage(target, (direction) => {
    if (target !== undefined && !goGuest(target, direction) && fileUrl !== undefined) onStep({ kind: direction })
  })
}
