import { useSetAtom } from 'jotai'
import { Bot, Trash2, X } from 'lucide-react'
import { useRef, useState, type PointerEvent } from 'react'
import type { Capture } from '../../../../../shared/captures.ts'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { useAppZoomStyle } from '../../../../kit/hooks/use-app-zoom-style.ts'
import { IconButton } from '../../../../kit/ui/icon-button.tsx'
import { captureUrl } from '../../../../common/problem-reports/capture-url.ts'
import { captureEditorAtom, captureThumbnailAtom, copyCaptureText, trashCapture } from '../captures.ts'

/** The largest size of the thumbnail, the gap around it and the radius of its corners, in CSS pixels. */
export const THUMB = { w: 208, h: 160, gap: 16, corner: 8 }
/** The height of the bars at the bottom of the window, which the thumbnail must not cover. */
export const ABOVE_FOOT_BARS = '(var(--foot-bars, 0px) + var(--developer-strip, 0px))'
/** A shorter swipe springs back. */
const THROW_PX = 60
const THROW_MS = 200
/** A press that moves less is a click. */
const CLICK_SLOP_PX = 4

/** The latest capture, in the window's corner until it is swiped away. */
export function CaptureThumbnail({ capture }: { capture: Capture }) {
  const edit = useSetAtom(captureEditorAtom)
  const setThumbnail = useSetAtom(captureThumbnailAtom)
  const start = useRef<number>(undefined)
  const wasSwiped = useRef(false)
  const [swipe, setSwipe] = useState<{ x: number; isThrown?: true }>()
  const zoomed = useAppZoomStyle()
  const { trash } = osConventions()

  const putAway = () => {
    setSwipe({ x: THUMB.w + 2 * THUMB.gap, isThrown: true })
    setTimeout(() => setThumbnail((shown) => (shown === capture ? undefined : shown)), THROW_MS)
  }
  const move = ({ clientX, currentTarget, pointerId }: PointerEvent) => {
    if (start.current === undefined || swipe?.isThrown) return
    const x = Math.max(0, clientX - start.current)
    if (x > CLICK_SLOP_PX && !wasSwiped.current) {
      wasSwiped.current = true
      currentTarget.setPointerCapture(pointerId)
    }
    if (wasSwiped.current) setSwipe({ x })
  }
  const release = () => {
    start.current = undefined
    if (!swipe || swipe.isThrown) return
    if (swipe.x < THROW_PX) setSwipe(undefined)
    else putAway()
  }

  return (
    <div
      aria-label="Last capture"
      className="group pointer-events-auto absolute grid min-h-24 min-w-34 place-items-center overflow-hidden rounded-md bg-muted shadow-float-md"
      onKeyDown={({ key }) => key === 'Escape' && putAway()}
      onPointerCancel={release}
      onPointerDown={({ button, clientX }) => {
        wasSwiped.current = false
        if (button === 0) start.current = clientX
      }}
      onPointerMove={move}
      onPointerUp={release}
      role="group"
      style={{
        ...zoomed,
        bottom: `calc(${THUMB.gap}px + ${ABOVE_FOOT_BARS})`,
        right: THUMB.gap,
        touchAction: 'pan-y',
        transform: swipe && `translateX(calc(${swipe.x}px / ${swipe.isThrown ? 1 : 'var(--content-zoom)'}))`,
        transition: swipe && !swipe.isThrown ? undefined : `transform ${THROW_MS}ms ease-out`,
      }}
    >
      <button aria-label="Edit the capture" className="-outline-offset-3" onClick={() => wasSwiped.current || edit(capture)} type="button">
        <img alt="" draggable={false} src={captureUrl(capture)} style={{ maxHeight: THUMB.h, maxWidth: THUMB.w }} />
      </button>
      <div className="absolute right-1 bottom-1 flex gap-0.5 rounded-md bg-popover p-0.5 text-popover-foreground opacity-0 shadow-float-sm transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
        <IconButton icon={Bot} onClick={() => void copyCaptureText(capture.name, 'agent')} tooltip="Copy for an agent" />
        <IconButton icon={Trash2} onClick={() => void trashCapture(capture.name)} tooltip={`Move to the ${trash}`} />
        <IconButton icon={X} onClick={putAway} tooltip="Put away" />
      </div>
    </div>
  )
}
