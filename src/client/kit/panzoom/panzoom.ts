import { commandKeyHeld, normalizeWheelDeltaPx } from '../../../shared/os-conventions.ts'
import {
  boxOf,
  FITTED,
  isZoomedIn,
  pannedBy,
  settleView,
  stepScale,
  ZOOMED_IN_THRESHOLD,
  zoomedAt,
  type PanzoomBox,
  type PanzoomView,
} from './panzoom-view.ts'

/** How many pixels the pointer may move during a click. */
const CLICK_SLOP = 4
const ARROW_STEP = 64
const ANIMATED_TRANSITION = 'transform 200ms ease-out'
const ARROW_TRANSITION = 'transform 120ms ease-out'
const WHEEL_ZOOM_SENSITIVITY = 0.01
/** The most that a single event of a mouse wheel counts for. */
const WHEEL_ZOOM_MAX_DELTA = 15
const ARROWS: Readonly<Record<string, { x: number; y: number } | undefined>> = {
  ArrowDown: { x: 0, y: 1 },
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
}

type Point = { x: number; y: number }
type Press = Point & { hasMoved: boolean }
type Pinch = { middle: Point; distance: number; from: PanzoomView }
type Wheeled = { pan: Point; zoom?: { delta: number; at: Point } }

/** What the zoom controls need to know about a picture. */
export type ShownPanzoom = { scale: number; canPan: boolean; maxScale: number; actualScale?: number }

export type Panzoom = {
  /** Zooms one step, around the pointer if it is over the pane, otherwise around the pane's centre. */
  step: (direction: 'in' | 'out') => void
  zoomTo: (scale: number) => void
  fit: () => void
  /** Call this when the picture has loaded, or another one has taken its place in the element. */
  measure: () => void
  destroy: () => void
}

type PanzoomSetup = {
  pane: HTMLElement
  /** An image, or an element in its place that has its width in `data-natural-width`. */
  picture: HTMLElement
  onShow: (shown: ShownPanzoom, isMoving: boolean) => void
  onView: (view: PanzoomView) => void
}

/** Handles all input that moves a picture, and updates its view at most once in a frame. */
export function createPanzoom({ onShow, onView, pane, picture }: PanzoomSetup): Panzoom {
  let view = FITTED
  let box: PanzoomBox = measured()
  let press: Press | undefined
  let drag: { start: Point; from: PanzoomView } | undefined
  let pinch: Pinch | undefined
  let wheeled: Wheeled = { pan: { x: 0, y: 0 } }
  let wheelFrame = 0
  let resizeFrame = 0
  /** The pointer's position while it is over the pane. */
  let pointer: Point | undefined
  /** Only a click has enlarged the picture. People click on pictures for many reasons, and then go on to the next one. */
  let isByClick = false
  const touches = new Map<number, Point>()
  const gone = new AbortController()
  let followed: AbortController | undefined

  function measured(): PanzoomBox {
    const style = getComputedStyle(picture)
    const paneStyle = getComputedStyle(pane)
    const naturalWidth = picture instanceof HTMLImageElement ? picture.naturalWidth : Number(picture.dataset.naturalWidth)
    const isThere = naturalWidth > 0
    return boxOf({
      appZoom: zoomOf(pane),
      devicePixelRatio,
      fittedHeight: (isThere && Number.parseFloat(style.height)) || 0,
      fittedWidth: (isThere && Number.parseFloat(style.width)) || 0,
      naturalWidth,
      paneHeight: Number.parseFloat(paneStyle.height) || 0,
      paneWidth: Number.parseFloat(paneStyle.width) || 0,
    })
  }

  function show(next: PanzoomView, { isMoving = false, transition = 'none' } = {}) {
    view = settleView(next, box)
    isByClick = false
    picture.style.transition = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'none' : transition
    picture.style.transform = `translate(${view.x}px, ${view.y}px) scale(${view.scale})`
    const { actualScale, maxScale } = box
    const shown = { scale: view.scale, canPan: isZoomedIn(view), maxScale, ...(actualScale !== undefined && { actualScale }) }
    onShow(shown, isMoving)
    onView(view)
  }

  /** Converts a position in the window to the view's coordinates. */
  function inPane({ x, y }: Point): Point {
    const { height, left, top, width } = pane.getBoundingClientRect()
    const zoom = zoomOf(pane)
    return { x: (x - left - width / 2) / zoom, y: (y - top - height / 2) / zoom }
  }
  const placeOf = ({ clientX, clientY }: MouseEvent): Point => ({ x: clientX, y: clientY })
  const zoomAtPointer = (scale: number, transition: string) => {
    const point = pointer ? inPane(pointer) : { x: 0, y: 0 }
    show(zoomedAt({ box, point, scale, view }), { transition })
  }

  function handleWheel(event: WheelEvent) {
    event.preventDefault()
    if (event.ctrlKey || commandKeyHeld(event)) {
      const delta = Math.min(Math.max(normalizeWheelDeltaPx(event), -WHEEL_ZOOM_MAX_DELTA), WHEEL_ZOOM_MAX_DELTA)
      wheeled.zoom = { delta: (wheeled.zoom?.delta ?? 0) + delta, at: placeOf(event) }
    } else {
      wheeled.pan.x += normalizeWheelDeltaPx(event, event.deltaX)
      wheeled.pan.y += normalizeWheelDeltaPx(event)
    }
    wheelFrame ||= requestAnimationFrame(applyPendingWheel)
  }

  function applyPendingWheel() {
    const { pan, zoom } = wheeled
    wheelFrame = 0
    wheeled = { pan: { x: 0, y: 0 } }
    const appZoom = zoomOf(pane)
    let next = settleView(pannedBy(view, { x: -pan.x / appZoom, y: -pan.y / appZoom }), box)
    if (zoom) {
      const scale = next.scale * Math.exp(-zoom.delta * WHEEL_ZOOM_SENSITIVITY)
      next = zoomedAt({ box, point: inPane(zoom.at), scale, view: next })
    }
    show(next, { isMoving: true })
  }

  function handleClick(event: MouseEvent) {
    const isClick = event.button === 0 && press && !press.hasMoved
    press = undefined
    // The second press of a double click would undo what the first has done.
    if (!isClick || event.detail > 1) return
    const { actualScale } = box
    if (isZoomedIn(view)) show(FITTED, { transition: ANIMATED_TRANSITION })
    else if (actualScale !== undefined && actualScale > ZOOMED_IN_THRESHOLD && event.target === picture) {
      show(zoomedAt({ box, point: inPane(placeOf(event)), scale: actualScale, view }), { transition: ANIMATED_TRANSITION })
      isByClick = true
    }
  }

  function handlePointerDown(event: PointerEvent) {
    pane.focus({ preventScroll: true })
    if (event.button !== 0 || event.ctrlKey) return
    const at = placeOf(event)
    press = { ...at, hasMoved: false }
    if (event.pointerType === 'touch') touches.set(event.pointerId, at)
    if (touches.size === 2) {
      pinch = { ...spanOf(touches), from: view }
      drag = undefined
      press.hasMoved = true
    } else if (isZoomedIn(view)) {
      drag = { start: inPane(at), from: view }
      event.preventDefault()
      event.stopPropagation()
    }
    follow()
  }

  /** A drag continues outside the pane. */
  function follow() {
    if (followed) return
    followed = new AbortController()
    const { signal } = followed
    addEventListener('pointermove', handlePointerMove, { signal })
    addEventListener('pointerup', handlePointerEnd, { signal })
    addEventListener('pointercancel', handlePointerEnd, { signal })
  }

  function handlePointerMove(event: PointerEvent) {
    const at = placeOf(event)
    if (touches.has(event.pointerId)) touches.set(event.pointerId, at)
    if (press && Math.hypot(at.x - press.x, at.y - press.y) > CLICK_SLOP) press.hasMoved = true
    if (pinch && touches.size === 2) {
      const { distance, middle } = spanOf(touches)
      const [start, now] = [inPane(pinch.middle), inPane(middle)]
      const zoomed = zoomedAt({ box, point: start, scale: (pinch.from.scale * distance) / pinch.distance, view: pinch.from })
      show(pannedBy(zoomed, { x: now.x - start.x, y: now.y - start.y }), { isMoving: true })
    } else if (drag && press?.hasMoved) {
      const now = inPane(at)
      show(pannedBy(drag.from, { x: now.x - drag.start.x, y: now.y - drag.start.y }), { isMoving: true })
    }
  }

  function handlePointerEnd({ pointerId }: PointerEvent) {
    touches.delete(pointerId)
    pinch = undefined
    drag = undefined
    if (touches.size) return
    followed?.abort()
    followed = undefined
  }

  function handleKeyDown(event: KeyboardEvent) {
    if (event.altKey || event.ctrlKey || event.metaKey || event.defaultPrevented) return
    const arrow = ARROWS[event.key]
    if (arrow) {
      // While the whole picture is visible, the arrow keys belong to the elements around it.
      if (event.shiftKey || !isZoomedIn(view)) return
      const pan = () => show(pannedBy(view, { x: -arrow.x * ARROW_STEP, y: -arrow.y * ARROW_STEP }), { transition: ARROW_TRANSITION })
      if (isByClick) return unlessUsed(event, pan)
      pan()
    } else if (event.key === '+' || event.key === '=') step('in')
    else if (event.key === '-') step('out')
    else if (event.key === '0') show(FITTED, { transition: ANIMATED_TRANSITION })
    else if (event.key === '1' && box.actualScale) zoomAtPointer(box.actualScale, ANIMATED_TRANSITION)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  const step = (direction: 'in' | 'out') => zoomAtPointer(stepScale({ box, direction, scale: view.scale }), ANIMATED_TRANSITION)

  /** Updates the sizes. A picture that is zoomed in keeps its size on screen while its pane changes. */
  function measure() {
    // Keep the view of a hidden pane for when it comes back.
    if (!pane.offsetWidth) return
    const before = box
    box = measured()
    const isKept = isZoomedIn(view) && before.width > 0 && box.width > 0
    const wasByClick = isByClick
    show(isKept ? { ...view, scale: (view.scale * before.width) / box.width } : view)
    isByClick = wasByClick
  }
  function handleResize() {
    cancelAnimationFrame(resizeFrame)
    resizeFrame = requestAnimationFrame(measure)
  }

  const { signal } = gone
  pane.addEventListener('wheel', handleWheel, { passive: false, signal })
  pane.addEventListener('click', handleClick, { signal })
  pane.addEventListener('pointerdown', handlePointerDown, { signal })
  pane.addEventListener('pointermove', (event) => (pointer = placeOf(event)), { signal })
  pane.addEventListener('pointerleave', () => (pointer = undefined), { signal })
  pane.addEventListener('keydown', handleKeyDown, { signal })
  const resized = new ResizeObserver(handleResize)
  resized.observe(pane)
  resized.observe(picture)
  show(view)

  return {
    step,
    zoomTo: (scale) => show(zoomedAt({ box, point: { x: 0, y: 0 }, scale, view }), { transition: ANIMATED_TRANSITION }),
    fit: () => show(FITTED, { transition: ANIMATED_TRANSITION }),
    measure,
    destroy() {
      gone.abort()
      followed?.abort()
      resized.disconnect()
      cancelAnimationFrame(wheelFrame)
      cancelAnimationFrame(resizeFrame)
    },
  }
}

/** Acts on a key only if none of the elements around has used it. */
function unlessUsed(event: KeyboardEvent, act: () => void): void {
  const onLast = (last: KeyboardEvent) => {
    if (last !== event || event.defaultPrevented) return
    event.preventDefault()
    act()
  }
  addEventListener('keydown', onLast, { once: true })
}

/** How much larger an element appears than its layout size. */
const zoomOf = (element: HTMLElement): number => element.currentCSSZoom

function spanOf(touches: ReadonlyMap<number, Point>): { middle: Point; distance: number } {
  const [one, other] = touches.values()
  return {
    middle: { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 },
    distance: Math.max(1, Math.hypot(one.x - other.x, one.y - other.y)),
  }
}
