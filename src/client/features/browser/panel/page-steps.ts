import { useEffect, useEffectEvent, type RefObject } from 'react'
import { browserTargetOf, type BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { goGuest, onPageThumb, useGuest, useGuestNavigation } from '../../../common/pages/use-guest.ts'
import type { TabSteps } from '../../../kit/ui/nav-controls.tsx'
import { useOwnSteps } from '../../../common/tabs/own-history.ts'
import type { Direction, OuterHistory } from '../../../common/tabs/tab-steps.ts'
import type { PageTab } from '../../../common/tabs/model/window-tab.ts'
import { useTabSteps } from '../../../common/tabs/use-tab-steps.ts'

const stepsOfPages = new Map<BrowserTargetId, (direction: Direction) => void>()

/** Goes back or forward for a page that has the focus: through the row above it, or else through the page's own history. */
export function stepPage(targetId: BrowserTargetId, direction: Direction): void {
  const step = stepsOfPages.get(targetId)
  if (step) step(direction)
  else goGuest(targetId, direction)
}

/** While the caller is mounted, its `step` handles the back and forward keys and the mouse's thumb buttons over a page. */
export function useStepsOfPage(targetId: BrowserTargetId | undefined, step: (direction: Direction) => void): void {
  const guest = useGuest(targetId)
  const go = useEffectEvent(step)
  useEffect(() => {
    if (targetId === undefined) return undefined
    const steps = (direction: Direction) => go(direction)
    stepsOfPages.set(targetId, steps)
    return () => {
      if (stepsOfPages.get(targetId) === steps) stepsOfPages.delete(targetId)
    }
  }, [targetId])
  useEffect(() => guest && onPageThumb(guest.targetId, (direction) => go(direction)), [guest])
}

type Around = {
  /** The history before a page that has a strip tab of its own. */
  before: OuterHistory | undefined
  /** The row above the page. */
  row: RefObject<HTMLElement | null>
}

/** Back and forward for a page's tab. The row's arrows, the keys and the mouse's thumb buttons all use it. */
export function usePageSteps(tab: PageTab, { before, row }: Around): TabSteps {
  const targetId = browserTargetOf(tab.id)
  const { canGoBack, canGoForward } = useGuestNavigation(targetId)
  const steps = useTabSteps(tab, {
    guest: { canGoBack, canGoForward, go: (direction) => void goGuest(targetId, direction) },
    ...(before && { outer: before }),
  })
  useStepsOfPage(targetId, (direction) => steps.go(direction))
  // A page with a strip tab of its own fills the whole window.
  useOwnSteps(steps, () => (before ? document.body : (row.current?.parentElement ?? null)))
  return steps
}
