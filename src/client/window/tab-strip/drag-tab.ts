import { FADE_PX } from './edge-fade.ts'
import { settleTabs } from './settled-row.tsx'
import { offsetToStandAt, tabsIn } from './standing.ts'
import { GAP } from './strip-layout.ts'
import { scaleOf } from '../../kit/tools/scale-of.ts'

/** A movement shorter than this counts as a click. */
const DRAG_AFTER_PX = 4
const SCROLL_STEP_PX = 10
const MOVE_ASIDE = 'transform var(--time-settle) var(--curve-out)'

/** The handlers of a strip whose tabs can leave their row. */
export type TabDragHandlers = {
  /** `pointInTab` is the distance on screen from the tab's left edge to the pointer. */
  onTabDragStart?: (key: string, press: PointerEvent, pointInTab: number) => void
  /** Returns whether the tab has left its row. */
  onTabDrag?: (key: string, event: PointerEvent) => boolean
  /** The tab stays lifted until the returned promise resolves. Any event other than a release cancels the drag. */
  onTabDragEnd?: (key: string, event: Event) => Promise<void> | void
}

type TabDrag = TabDragHandlers & {
  row: HTMLElement
  tab: HTMLElement
  down: PointerEvent
  onLift: (key: string | undefined) => void
  /** If undefined, the tabs can't be reordered by dragging. */
  onReorder?: (keys: string[]) => void
}

type Slot = { element: HTMLElement; key: string; left: number; width: number }

/** Follows a drag of a tab until it ends. It only changes the tabs' styles, and nothing re-renders. */
export function followTabDrag({ down, onLift, onReorder, row, tab, ...owner }: TabDrag): void {
  const key = tab.dataset.tabKey ?? ''
  const ended = new AbortController()
  let lifted: ReturnType<typeof liftTab> | undefined
  let { pointerId } = down

  const moved = (event: PointerEvent) => {
    if (!lifted) {
      if (Math.hypot(event.clientX - down.clientX, event.clientY - down.clientY) < DRAG_AFTER_PX) return
      pointerId = event.pointerId
      row.setPointerCapture(pointerId)
      const pointInTab = down.clientX - tab.getBoundingClientRect().left
      lifted = liftTab({ row, tab, pointInTab, mayMove: onReorder !== undefined })
      onLift(key)
      owner.onTabDragStart?.(key, down, pointInTab)
    }
    const isOff = owner.onTabDrag?.(key, event) ?? false
    lifted.moveTo(event, isOff)
  }
  const end = async (event: Event) => {
    ended.abort()
    if (!lifted) return
    if (event instanceof PointerEvent && row.hasPointerCapture(pointerId)) row.releasePointerCapture(pointerId)
    const order = event.type === 'pointerup' && !lifted.isOff() ? lifted.order() : undefined
    const settled = owner.onTabDragEnd?.(key, event)
    // Wait, so that a tab that moves elsewhere doesn't jump back into the row first.
    if (lifted.isOff()) await settled
    lifted.drop()
    onLift(undefined)
    if (order) onReorder?.(order)
    else settleTabs(row)
  }
  const options = { signal: ended.signal }
  // Not by the pointer's number: on Plasma in a virtual machine, the browser takes the moves of a mouse for those of a pen.
  const isOurs = ({ isPrimary }: PointerEvent) => isPrimary
  // Listen on the window, because a fast pointer may be outside the row at its first move.
  addEventListener('pointermove', (event) => isOurs(event) && moved(event), options)
  for (const type of ['pointerup', 'pointercancel'] as const) addEventListener(type, (event) => isOurs(event) && void end(event), options)
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !lifted) return
      event.preventDefault()
      event.stopPropagation()
      void end(event)
    },
    { ...options, capture: true },
  )
}

function liftTab({ mayMove, pointInTab, row, tab }: { mayMove: boolean; pointInTab: number; row: HTMLElement; tab: HTMLElement }) {
  const slots: Slot[] = tabsIn(row).map((element) => ({
    element,
    key: element.dataset.tabKey ?? '',
    left: element.offsetLeft,
    width: element.offsetWidth,
  }))
  const from = slots.findIndex(({ element }) => element === tab)
  const own = slots[from]
  const shifts = new Map<HTMLElement, number>()
  let [at, isOff, pointer] = [from, false, 0]
  let picture: HTMLElement | undefined
  let frame = 0

  function shift(element: HTMLElement, by: number) {
    if ((shifts.get(element) ?? 0) === by) return
    shifts.set(element, by)
    element.style.transition = MOVE_ASIDE
    element.style.transform = by ? `translateX(${by}px)` : ''
  }
  /** Moves the other tabs aside at index `at`, or closes the gap if the tab is outside the row. */
  function makeRoom() {
    slots.forEach(({ element }, index) => {
      if (index === from) return
      const isPassed = index > from ? isOff || index <= at : !isOff && index >= at
      shift(element, isPassed ? Math.sign(from - index) * (own.width + GAP) : 0)
    })
  }
  function stand() {
    const offset = mayMove ? offsetToStandAt(tab, pointer - pointInTab) : 0
    tab.style.transform = `translateX(${offset}px)`
    const left = own.left + offset
    // The tab takes a neighbour's place once it is past the neighbour's middle.
    const before = slots.filter(({ left: other, width }, index) => {
      if (index === from) return false
      const middle = other + width / 2
      return index < from ? middle <= left : middle <= left + own.width
    })
    at = before.length
    makeRoom()
  }
  /** Scrolls a long row while a tab is held at one of its ends. */
  function scrollAtEnds() {
    frame = requestAnimationFrame(scrollAtEnds)
    if (isOff || row.scrollWidth <= row.clientWidth) return
    const { left, right } = row.getBoundingClientRect()
    const step = pointer < left + FADE_PX ? -SCROLL_STEP_PX : pointer > right - FADE_PX ? SCROLL_STEP_PX : 0
    const was = row.scrollLeft
    row.scrollLeft += step
    if (row.scrollLeft !== was) stand()
  }
  if (mayMove) frame = requestAnimationFrame(scrollAtEnds)

  return {
    isOff: () => isOff,
    /** The new order of the tabs, or undefined if it hasn't changed. */
    order(): string[] | undefined {
      if (at === from) return undefined
      const keys = slots.map(({ key }) => key)
      return keys.toSpliced(from, 1).toSpliced(at, 0, own.key)
    },
    moveTo({ clientX, clientY }: PointerEvent, off: boolean) {
      pointer = clientX
      if (off !== isOff) {
        isOff = off
        tab.style.visibility = off ? 'hidden' : ''
        picture?.remove()
        picture = off ? pictureOf(tab) : undefined
        makeRoom()
      }
      const zoom = scaleOf(row)
      if (picture) picture.style.transform = `translate(${(clientX - pointInTab) / zoom}px, ${clientY / zoom - tab.offsetHeight / 2}px)`
      else stand()
    },
    drop() {
      cancelAnimationFrame(frame)
      picture?.remove()
      tab.style.visibility = ''
    },
  }
}

/** The copy of a tab that follows the pointer while the tab is outside its row. */
function pictureOf(tab: HTMLElement): HTMLElement {
  const picture = tab.cloneNode(true) as HTMLElement
  for (const name of ['data-tab-key', 'role', 'tabindex']) picture.removeAttribute(name)
  picture.inert = true
  picture.dataset.carriedPicture = ''
  // Round up, because a tab's width can be fractional, and a narrower copy could cut off its name.
  const width = `${tab.offsetWidth + 1}px`
  Object.assign(picture.style, { inset: '0 auto auto 0', position: 'fixed', visibility: '', width, zIndex: '70' })
  picture.classList.add('shadow-float-md')
  tab.closest('[data-tab-count]')?.append(picture)
  return picture
}
