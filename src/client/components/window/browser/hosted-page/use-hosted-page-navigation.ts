import { useEffect, useEffectEvent } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { goGuest, useGuest } from '../../../../lib/guest-pool/use-guest.ts'
import { useStepsOfPage } from '../panel/page-steps.ts'
import { hostLoads, tookHostLoad } from './host-loads.ts'
import { hostedPageStep, type HostedStep } from './hosted-pages.ts'

type HostedPage = {
  target: BrowserTargetId | undefined
  /** The file that the tab shows now, as an address. */
  fileUrl: string | undefined
  onStep: (step: HostedStep) => void
}

/** Hands a tab what the page drawn in it does beyond the tab's file. */
export function useHostedPageNavigation({ fileUrl, onStep, target }: HostedPage): void {
  const guest = useGuest(target)
  const navigated = useEffectEvent(() => {
    if (!guest || fileUrl === undefined) return
    const address = guest.url()
    if (hostLoads.has(guest.targetId)) {
      // The page's own history begins at the file. What comes before that is a file that the tab has left already.
      if (tookHostLoad(guest.targetId, address)) guest.clearHistory()
      return
    }
    const step = hostedPageStep(address, fileUrl)
    if (!step) return
    // What came before a site is the tab's.
    if (step.kind === 'site') guest.clearHistory()
    onStep(step)
  })
  useEffect(() => {
    // It may have been there before anybody listened.
    if (guest) tookHostLoad(guest.targetId, guest.url())
    return guest?.on('did-navigate', () => navigated())
  }, [guest])
  useStepsOfPage(target, (direction) => {
    if (target !== undefined && !goGuest(target, direction) && fileUrl !== undefined) onStep({ kind: direction })
  })
}
