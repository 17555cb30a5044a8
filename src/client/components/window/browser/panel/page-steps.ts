import { useEffect, useEffectEvent, type RefObject } from 'react'
import { browserTargetOf, type BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { goGuest, onPageThumb, useGuest, useGuestNavigation } from '../../../../lib/guest-pool/use-guest.ts'
import type { TabSteps } from '../../../nav-controls.tsx'
import { useOwnSteps } from '../../commands/own-history.ts'
import type { Direction, OuterHistory } from '../../tab-steps.ts'
import type { PageTab } from '../../tab-model/window-tab.ts'
import { useTabSteps } from '../../use-tab-steps.ts'

const stepsOfPages = new Map<BrowserTargetId, (direction: Direction) => void>()

/** Back and forward for a page that has the keyboard: what the row over it does, or the page's own history where there is none. */
export function stepPage(targetId: BrowserTargetId, direction: Direction): void {
  const step = stepsOfPages.get(targetId)
  if (step) step(direction)
  else goGuest(targetId, direction)
}

/** For as long as the caller is drawn, the keys and the mouse's thumb buttons over a page step as the caller does. */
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
  /** What lies before a page that stands in the strip by itself. */
  before: OuterHistory | undefined
  /** The row over the page. */
  row: RefObject<HTMLElement | null>
}

/** Back and forward of a page's tab, the same by its row's arrows, the keys and the mouse's thumb buttons. */
export function usePageSteps(tab: PageTab, { before, row }: Around): TabSteps {
  const targetId = browserTargetOf(tab.id)
  const { canGoBack, canGoForward } = useGuestNavigation(targetId)
  const steps = useTabSteps(tab, {
    guest: { canGoBack, canGoForward, go: (direction) => void goGuest(targetId, direction) },
    ...(before && { outer: before }),
  })
  useStepsOfPage(targetId, (direction) => steps.go(direction))
  // A page that stands in the strip by itself is all that the window shows.
  useOwnSteps(steps, () => (before ? document.body : (row.current?.parentElement ?? null)))
  return steps
}
