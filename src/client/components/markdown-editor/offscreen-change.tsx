import { useEffect, useState } from 'react'
import { UpdatedPill } from '../document-viewers/asks/updated-pill.tsx'

type Side = 'above' | 'below'

/** A block that shows less than this at an edge is not seen. */
const EDGE_PX = 24

/** Tells that another writer changed a block that is out of view, and leads there. */
export function OffscreenChange({ element, scroller }: { element: HTMLElement; scroller: HTMLElement }) {
  const [side, setSide] = useState<Side>()
  useEffect(() => {
    const frame = requestAnimationFrame(() => setSide(sideOf(element, scroller)))
    // Once any of it was seen, the person knows of it.
    const look = () => setSide((before) => before && (isSeen(element, scroller) ? undefined : before))
    scroller.addEventListener('scroll', look, { passive: true })
    return () => {
      cancelAnimationFrame(frame)
      scroller.removeEventListener('scroll', look)
    }
  }, [element, scroller])
  if (!side) return null
  const show = () => element.scrollIntoView({ behavior: 'instant', block: 'center' })
  return (
    <div className="pointer-events-none absolute inset-x-0 bottom-4 flex justify-center">
      <UpdatedPill direction={side} onClick={show} />
    </div>
  )
}

function sideOf(element: HTMLElement, scroller: HTMLElement): Side | undefined {
  if (!element.isConnected) return undefined
  const [block, view] = [element.getBoundingClientRect(), scroller.getBoundingClientRect()]
  if (block.top > view.bottom - EDGE_PX) return 'below'
  return block.bottom < view.top + EDGE_PX ? 'above' : undefined
}

function isSeen(element: HTMLElement, scroller: HTMLElement): boolean {
  if (!element.isConnected) return true
  const [block, view] = [element.getBoundingClientRect(), scroller.getBoundingClientRect()]
  return block.bottom > view.top && block.top < view.bottom
}
