import { startTransition, useEffect, useRef, useState } from 'react'
import type { PanzoomView } from './panzoom-view.ts'
import { createPanzoom, type Panzoom, type ShownPanzoom } from './panzoom.ts'

/** Calls a function with each view in which the picture is shown. Returns a function that stops this. */
export type FollowView = (onView: (view: PanzoomView) => void) => () => void

/**
 * Lets the person pan and zoom one picture in a pane, by wheel, trackpad, touch, clicks and keys. Give the pane `paneRef` and the picture
 * `pictureRef`. The picture must be centred in the pane and fitted by its styles.
 */
export function useImagePanzoom() {
  const [pane, paneRef] = useState<HTMLElement | null>(null)
  const [picture, pictureRef] = useState<HTMLElement | null>(null)
  const [shown, setShown] = useState<ShownPanzoom>()
  const [{ follow, tell }] = useState(createFollowers)
  const panzoom = useRef<Panzoom>(undefined)
  useEffect(() => {
    if (!pane || !picture) return undefined
    const created = createPanzoom({
      pane,
      picture,
      // While the picture moves, drawing it has priority over updating the controls.
      onShow: (next, isMoving) => (isMoving ? startTransition(() => setShown(next)) : setShown(next)),
      onView: tell,
    })
    panzoom.current = created
    return () => {
      created.destroy()
      panzoom.current = undefined
    }
  }, [pane, picture, tell])
  return { follow, pane, paneRef, panzoom, pictureRef, shown }
}

function createFollowers() {
  const followers = new Set<(view: PanzoomView) => void>()
  const follow: FollowView = (onView) => {
    followers.add(onView)
    return () => void followers.delete(onView)
  }
  return { follow, tell: (view: PanzoomView) => followers.forEach((onView) => onView(view)) }
}
