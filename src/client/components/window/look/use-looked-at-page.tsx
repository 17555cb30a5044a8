import { useStore } from 'jotai'
import { useEffect, useEffectEvent, useState, type CSSProperties, type ReactNode } from 'react'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { hostGroupOf } from '../../../../shared/tab-groups.ts'
import { useElement } from '../../../hooks/use-element.ts'
import { useGuest } from '../../../lib/guest-pool/use-guest.ts'
import { usePageHost } from '../browser/panel/page-hosts.ts'
import { PAGE_CORNERS } from '../browser/panel/use-painted-page.ts'
import { lateBrowserTabs } from '../openers/browser-tabs.ts'
import { useWindowTabActions } from '../use-window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../use-window-tabs/window-tabs-atom.ts'

/** No tab has this id: the page belongs to the look. */
const LOOK_GROUP = hostGroupOf('look')
/** Over the dialog in which the look stands. */
const LOOK_LAYER = 51
/** As the look has them. */
const CORNERS = { [PAGE_CORNERS]: 'var(--radius-2xl)' } as CSSProperties

/**
 * The place of a live page in the look, which is closed with it; nothing without an address. `onEscape` hears that key where the page
 * has the keyboard and no use for it.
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
    // Also what a look has left that ended with its window.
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
