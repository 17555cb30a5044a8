import { useLayoutEffect, type RefObject } from 'react'

type Place = { left: number; top: number; width: number; height: number }
type LeftView = { place: Place; root: Element; scrolls: number[] }

/** After this, a view that has drawn nothing yet is shown as it is. */
const HOLD_LIMIT_MS = 2000
/** A page that has come is filled, fitted and scrolled to its place within this. */
const SETTLES_MS = 100
/** Views that went in this very task of the window. */
const leftViews = new Set<LeftView>()

/**
 * Keeps the pages of the viewer before this one in sight until this one has drawn its first: stepping through files shows no blank
 * frame. `holdRef` is an empty layer over `rootRef`. `drawn` selects what tells that the first page is there, if it is no picture.
 */
export function useHeldView({
  drawn,
  holdRef,
  rootRef,
}: {
  drawn?: string
  holdRef: RefObject<HTMLElement | null>
  rootRef: RefObject<HTMLElement | null>
}): void {
  useLayoutEffect(() => {
    const root = rootRef.current
    const layer = holdRef.current
    if (!root || !layer) return undefined
    const place = placeOf(root)
    const left = Array.from(leftViews).find((view) => isSamePlace(view.place, place))
    let held: Element | undefined
    let limit: ReturnType<typeof setTimeout> | undefined
    let settling: typeof limit
    const changes = new MutationObserver(() => {
      if (!Array.from(root.querySelectorAll(drawn!)).some((element) => !layer.contains(element))) return
      changes.disconnect()
      settling = setTimeout(release, SETTLES_MS)
    })
    const release = () => {
      held = undefined
      clearTimeout(limit)
      clearTimeout(settling)
      changes.disconnect()
      layer.replaceChildren()
      root.removeEventListener('load', onLoad, true)
    }
    const onLoad = ({ target }: Event) => {
      if (target instanceof HTMLImageElement && !layer.contains(target)) target.decode().then(release, release)
    }
    if (left) {
      leftViews.delete(left)
      held = left.root
      layer.replaceChildren(held)
      scrollersIn(held).forEach((scroller, index) => (scroller.scrollTop = left.scrolls[index] ?? 0))
      if (drawn) changes.observe(root, { childList: true, subtree: true })
      else root.addEventListener('load', onLoad, true)
      limit = setTimeout(release, HOLD_LIMIT_MS)
    }
    return () => {
      const showing = held ?? root
      const view = { place: placeOf(root), root: showing, scrolls: scrollersIn(showing).map(({ scrollTop }) => scrollTop) }
      clearTimeout(limit)
      clearTimeout(settling)
      changes.disconnect()
      root.removeEventListener('load', onLoad, true)
      leftViews.add(view)
      setTimeout(() => leftViews.delete(view))
    }
  }, [drawn, holdRef, rootRef])
}

function placeOf(element: Element): Place {
  const { height, left, top, width } = element.getBoundingClientRect()
  return { height, left, top, width }
}

export const isSamePlace = (one: Place, other: Place): boolean =>
  (['left', 'top', 'width', 'height'] as const).every((side) => Math.abs(one[side] - other[side]) < 1)

const scrollersIn = (root: Element): Element[] =>
  [root, ...root.querySelectorAll('*')].filter((element) => /auto|scroll/.test(getComputedStyle(element).overflowY))
