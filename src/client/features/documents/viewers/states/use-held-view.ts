import { useLayoutEffect, type RefObject } from 'react'
import { leaveView, scrollPlaceOf, showLeftView } from './left-views.ts'

/** After this long, a view is shown even if it has drawn nothing yet. */
export const HOLD_LIMIT_MS = 2000
/** A new page is filled, fitted and scrolled to its place within this time. */
const SETTLES_MS = 100
/** Marks a view that hasn't drawn its first page yet. */
export const WAITING = 'data-view-waiting'

type HeldView = {
  /** Selects an element that exists once the first page is drawn, if that isn't a picture. */
  drawn?: string | undefined
  /** An empty layer over the element of `rootRef`. */
  holdRef: RefObject<HTMLElement | null>
  rootRef: RefObject<HTMLElement | null>
}

/** Keeps the previous version's pages visible until this version has drawn its first page. */
export function useHeldView({ drawn, holdRef, rootRef }: HeldView): void {
  useLayoutEffect(() => {
    const root = rootRef.current
    const layer = holdRef.current
    if (!root || !layer) return undefined
    let held = showLeftView(root, layer)
    let settling: ReturnType<typeof setTimeout> | undefined
    const drawnPages = () => Array.from(root.querySelectorAll(drawn!)).filter((element) => !layer.contains(element))
    const changes = new MutationObserver(() => {
      if (!drawnPages().length) return
      changes.disconnect()
      settling = setTimeout(settle, SETTLES_MS)
    })
    const settle = () => {
      // A viewer may hide its pages until they are fitted.
      if (drawnPages().some((element) => element.checkVisibility({ visibilityProperty: true }))) release()
      else settling = setTimeout(settle, SETTLES_MS / 10)
    }
    const stop = () => {
      clearTimeout(limit)
      clearTimeout(settling)
      changes.disconnect()
      root.removeEventListener('load', onLoad, true)
    }
    const release = () => {
      stop()
      held = undefined
      layer.replaceChildren()
      root.removeAttribute(WAITING)
    }
    const onLoad = ({ target }: Event) => {
      if (target instanceof HTMLImageElement && !layer.contains(target)) target.decode().then(release, release)
    }
    root.setAttribute(WAITING, '')
    if (drawn) changes.observe(root, { childList: true, subtree: true })
    else root.addEventListener('load', onLoad, true)
    const limit = setTimeout(release, HOLD_LIMIT_MS)
    return () => {
      stop()
      leaveView(held ?? root, scrollPlaceOf(root))
    }
  }, [drawn, holdRef, rootRef])
}
