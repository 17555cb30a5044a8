import { useStore } from 'jotai'
import { useCallback, useEffect, useEffectEvent, useState, type CSSProperties, type ReactNode } from 'react'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { hostGroupOf } from '../../../../shared/tab-groups.ts'
import { useElement } from '../../../kit/hooks/use-element.ts'
import { mayLeavePage } from '../../../common/pages/may-leave.ts'
import { useGuest } from '../../../common/pages/use-guest.ts'
import { usePageHost } from '../../browser/panel/page-hosts.ts'
import { PAGE_CORNERS } from '../../browser/panel/use-painted-page.ts'
import { lateBrowserTabs } from '../../../common/tabs/openers/browser-tabs.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'

/** No tab has this id, so the page belongs only to the preview. */
const LOOK_GROUP = hostGroupOf('look')
/** Above the dialog that contains the preview. */
const LOOK_LAYER = 51
/** The same corners as the preview. */
const CORNERS = { [PAGE_CORNERS]: 'var(--radius-2xl)' } as CSSProperties

/** Returns a function that calls `end` once the preview may end or show something else. If that loses entries in its page, it asks first. */
export function useLookEnd(): (end: () => void) => void {
  const store = useStore()
  return useCallback(
    (end) => {
      const page = store.get(windowTabsAtom).tabs.find(({ group }) => group === LOOK_GROUP)
      if (!page) return end()
      void mayLeavePage(browserTargetOf(page.id)).then((isLeft) => isLeft && end())
    },
    [store],
  )
}

/**
 * A place for a live page in the preview. The page is closed with it. Returns nothing without an address. `onEscape` is called when the
 * focused page doesn't use that key itself.
 */
export function useLookedAtPage(address: string | undefined, onEscape: () => void): ReactNode {
  const [place, placeRef] = useElement()
  const [page, setPage] = useState<string>()
  const guest = useGuest(page && browserTargetOf(page))
  const escape = useEffectEvent(onEscape)
  useEffect(() => guest?.on('escape', () => escape()), [guest])
  const store = useStore()
  const { close, select } = useWindowTabActions()
  usePageHost(LOOK_GROUP, place ? { into: place, insideOverlay: true, isActive: true, layer: LOOK_LAYER } : undefined)
  useEffect(() => {
    if (address === undefined) return undefined
    let isOver = false
    // Also close pages that remained when a window closed during a preview.
    const closePages = () => {
      for (const { group, id } of store.get(windowTabsAtom).tabs) if (group === LOOK_GROUP) close(id)
    }
    lateBrowserTabs.whenThere(() => {
      if (isOver) return
      closePages()
      const id = lateBrowserTabs.now()?.openGlance(address, LOOK_GROUP)
      setPage(id)
      if (id !== undefined) select(id)
    })
    return () => {
      isOver = true
      closePages()
    }
  }, [address, close, select, store])
  return address === undefined ? undefined : <div className="h-full" ref={placeRef} style={CORNERS} />
}
