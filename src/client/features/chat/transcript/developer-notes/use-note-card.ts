import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { cardFor, type NoteCardShown, type NoteStack } from './stacks.ts'

/** How long the pointer has to rest on a line before the first card opens. */
const CARD_OPENS_AFTER_MS = 150
/**
 * How recent a movement towards the card must be to count, and how long a line that the pointer crosses on the way waits before it opens
 * its own card.
 */
const HEADING_FOR_CARD_MS = 200
const CARD_CLOSES_AFTER_MS = 250
/** By how many pixels a movement towards the card may miss it. */
const AIM_SLACK = 24

type Movement = { at: number; x: number; y: number; byX: number; byY: number }
type Box = Pick<DOMRect, 'bottom' | 'left' | 'right' | 'top'>

/** Whether the pointer would reach the box if it continued in the same direction. */
export function isHeadingFor({ byX, byY, x, y }: Omit<Movement, 'at'>, { bottom, left, right, top }: Box): boolean {
  const wayX = x < left ? left - x : x > right ? right - x : 0
  if (wayX === 0) return byY !== 0 && (y < top ? byY > 0 : byY < 0)
  if (wayX * byX <= 0) return false
  const meetsAt = y + (byY * wayX) / byX
  return meetsAt > top - AIM_SLACK && meetsAt < bottom + AIM_SLACK
}

const within = (target: EventTarget | null, role: 'card' | 'line') =>
  target instanceof Element ? target.closest<HTMLElement>(`[data-dn="${role}"]`) : null

/** Manages the one open card. Hovering opens, switches and closes it; a click keeps it open until Escape or a click elsewhere. */
export function useNoteCard(stacks: readonly NoteStack[], viewport: HTMLElement | null) {
  const [card, setCard] = useState<NoteCardShown>()
  const [isPinned, setPinned] = useState(false)
  const pending = useRef<ReturnType<typeof setTimeout>>(undefined)
  const moved = useRef<Movement>(undefined)

  const show = (next: NoteCardShown | undefined, pin = false) => {
    clearTimeout(pending.current)
    setCard(next)
    setPinned(pin)
  }
  const showAfter = (ms: number, next: NoteCardShown | undefined) => {
    clearTimeout(pending.current)
    pending.current = setTimeout(() => show(next), ms)
  }

  const move = useEffectEvent(({ clientX: x, clientY: y, timeStamp: at }: PointerEvent) => {
    const last = moved.current
    const isRecent = last !== undefined && at - last.at <= HEADING_FOR_CARD_MS
    moved.current = { at, x, y, byX: isRecent ? x - last.x : 0, byY: isRecent ? y - last.y : 0 }
  })
  const isOnTheWay = ({ timeStamp }: PointerEvent) => {
    const shown = viewport?.querySelector('[data-dn="card"]')
    const { current } = moved
    return shown && current && timeStamp - current.at <= HEADING_FOR_CARD_MS && isHeadingFor(current, shown.getBoundingClientRect())
  }
  const over = useEffectEvent((event: PointerEvent) => {
    if (isPinned || event.buttons || !(event.target instanceof Element)) return
    const line = within(event.target, 'line')
    const next = line && cardFor(line, stacks)
    if (next && !card) showAfter(CARD_OPENS_AFTER_MS, next)
    else if (next && next.key !== card?.key && isOnTheWay(event)) showAfter(HEADING_FOR_CARD_MS, next)
    else if (next) show(next)
    else if (within(event.target, 'card')) clearTimeout(pending.current)
    else showAfter(CARD_CLOSES_AFTER_MS, undefined)
  })
  const leave = useEffectEvent(() => {
    if (!isPinned) showAfter(CARD_CLOSES_AFTER_MS, undefined)
  })
  const press = useEffectEvent(({ target }: MouseEvent) => {
    const line = within(target, 'line')
    const next = line ? cardFor(line, stacks) : within(target, 'card') && card
    if (next) show(next, true)
  })
  useEffect(() => {
    if (!viewport) return undefined
    const stop = new AbortController()
    const { signal } = stop
    viewport.addEventListener('pointermove', (event) => move(event), { passive: true, signal })
    viewport.addEventListener('pointerover', (event) => over(event), { signal })
    viewport.addEventListener('pointerleave', () => leave(), { signal })
    viewport.addEventListener('click', (event) => press(event), { signal })
    return () => {
      stop.abort()
      clearTimeout(pending.current)
    }
  }, [viewport])

  const close = useEffectEvent(() => show(undefined))
  useEffect(() => {
    if (!isPinned) return undefined
    const stop = new AbortController()
    const options = { capture: true, signal: stop.signal }
    const leaveBy = (event: KeyboardEvent | PointerEvent) => {
      if (event instanceof KeyboardEvent) {
        if (event.key !== 'Escape') return
        // Escape closes only this card here. It must not also stop the agent.
        event.preventDefault()
        event.stopPropagation()
      } else if (within(event.target, 'card')) return
      close()
    }
    document.addEventListener('pointerdown', leaveBy, options)
    document.addEventListener('keydown', leaveBy, options)
    return () => stop.abort()
  }, [isPinned])

  return { card, show }
}
