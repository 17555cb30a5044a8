import { useContext, useEffect, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { isTypingTarget } from '../../../../kit/tools/is-typing-target.ts'
import { FOLD_MS } from '../../../../kit/tools/motion.ts'
import { focusDockedCard, FocusReplyBoxContext } from './dock-focus.ts'

type ComposerDockProps<Card> = {
  /** The card that is waiting for the person now. */
  first: Card | undefined
  /** Draws a card. One that is leaving is drawn in its last state while it folds away. */
  children: (card: Card, isLeaving: boolean) => ReactNode
}

/**
 * The place above the reply box for what the chat waits on. Its height animates frame by frame, so that the transcript above moves along.
 * The focus moves from one card to the next, and after the last into the reply box. Somebody who was writing in a card also gets the reply
 * box, because what they type next must not answer another card.
 */
export function ComposerDock<Card extends { id: string }>({ children, first }: ComposerDockProps<Card>) {
  const dock = useRef<HTMLDivElement>(null)
  const shown = useShownCard(first)
  const isLeaving = first === undefined
  const noteKeyboard = useKeyboardWithCards(dock, first?.id)
  useLayoutEffect(() => {
    // Set this after the render. As a prop, it would make the browser take the focus from the card before the focus can be passed on.
    if (dock.current) dock.current.inert = isLeaving
  })
  if (!shown) return null
  return (
    <DockFold isClosed={isLeaving} ref={dock}>
      <CardPlace key={shown.id} onLeave={noteKeyboard}>
        {children(shown, isLeaving)}
      </CardPlace>
    </DockFold>
  )
}

/** The first card or, while the dock folds, the one that has just left. */
function useShownCard<Card extends { id: string }>(first: Card | undefined): Card | undefined {
  const [last, setLast] = useState(first)
  if (first && first !== last) setLast(first)
  const isLeaving = !first && last !== undefined
  useEffect(() => {
    if (!isLeaving) return undefined
    const timer = setTimeout(() => setLast(undefined), FOLD_MS)
    return () => clearTimeout(timer)
  }, [isLeaving])
  return first ?? last
}

/** Passes the focus on between cards. Each card calls the returned function as it leaves, with what had the focus in it. */
function useKeyboardWithCards(dock: RefObject<HTMLDivElement | null>, id: string | undefined): (held: Element | null) => void {
  const focusReplyBox = useContext(FocusReplyBoxContext)
  const left = useRef<Element>(null)
  const before = useRef(id)
  useLayoutEffect(() => {
    if (before.current === id) return
    const held = before.current === undefined ? null : (left.current ?? focusedIn(dock.current))
    before.current = id
    left.current = null
    if (!held) return
    if (id === undefined || isTypingTarget(held) || !dock.current || !focusDockedCard(dock.current)) focusReplyBox()
  }, [dock, focusReplyBox, id])
  return (held) => void (left.current = held)
}

const focusedIn = (place: Element | null) => (place?.contains(document.activeElement) ? document.activeElement : null)

/** Looks for the focus in a card at the last moment before it is removed. */
function CardPlace({ children, onLeave }: { children: ReactNode; onLeave: (held: Element | null) => void }) {
  const place = useRef<HTMLDivElement>(null)
  const leave = useRef(onLeave)
  useLayoutEffect(() => void (leave.current = onLeave))
  useLayoutEffect(() => {
    const element = place.current
    return () => leave.current(focusedIn(element))
  }, [])
  return (
    <div
      className="transition-[opacity,translate] duration-(--time-settle) starting:translate-y-2 starting:opacity-0 motion-reduce:transition-none"
      ref={place}
    >
      {children}
    </div>
  )
}

/** Follows the height of its content, with the same animation as the transcript's folds. */
function DockFold({ children, isClosed, ref }: { children: ReactNode; isClosed: boolean; ref: RefObject<HTMLDivElement | null> }) {
  const content = useRef<HTMLDivElement>(null)
  const [height, setHeight] = useState(0)
  const [isMoving, setMoving] = useState(true)
  useLayoutEffect(() => {
    const element = content.current
    if (!element) return undefined
    const measure = () => setHeight(element.offsetHeight)
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    measure()
    return () => observer.disconnect()
  }, [])
  return (
    <div
      className={cn(
        'relative mx-auto w-[min(var(--transcript-column)+26px,100%-24px)] shrink-0 transition-[height,opacity] duration-(--time-travel) ease-(--curve-both)',
        // Show the card's shadow at its sides, but not below the edge that it comes from. Without the overflow, what is hidden could still
        // be scrolled to, and a scrollbar would push the chat aside.
        (isMoving || isClosed) && 'overflow-clip [clip-path:inset(-24px_-24px_0_-24px)] [overflow-clip-margin:24px]',
        isClosed && 'opacity-0',
      )}
      data-slot="composer-dock"
      onTransitionEnd={({ currentTarget, target }) => target === currentTarget && setMoving(false)}
      onTransitionStart={({ currentTarget, target }) => target === currentTarget && setMoving(true)}
      ref={ref}
      style={{ height: isClosed ? 0 : height }}
    >
      <div className="pb-2" ref={content}>
        {children}
      </div>
    </div>
  )
}

/**
 * A card with the edges of the waiting cards beneath it. It is never so high that the reply box is out of view, which takes 6.625rem with one
 * line in it, and the space below: the card's content scrolls, except for its buttons.
 */
export const DockedCard = ({ children, count }: { children: ReactNode; count: number }) => (
  <>
    <section
      className="relative z-2 flex max-h-[min(var(--conversation-height,40rem)*0.6,var(--conversation-height,40rem)_-_6.625rem_-_var(--foot-air,1.875rem)_-_var(--foot-bars,0px))] flex-col overflow-y-auto overscroll-contain rounded-2xl bg-card px-4 py-(--card-inset) [--card-inset:clamp(0.5rem,(var(--conversation-height,40rem)_-_12rem)/8,0.875rem)] shadow-md has-[[data-card-home]:focus-visible]:outline-3 has-[[data-card-home]:focus-visible]:outline-ring/50"
      data-slot="docked-card"
    >
      {children}
    </section>
    {count > 1 && <CardEdge className="z-1 mx-3.5" />}
    {count > 2 && <CardEdge className="mx-7 opacity-75" />}
  </>
)

const CardEdge = ({ className }: { className: string }) => (
  <div aria-hidden className={cn('relative h-2 rounded-b-xl bg-card shadow-sm', className)} data-slot="card-edge" />
)

/** The position of the first waiting card, or undefined if it is the only one. */
export const placeAmong = (count: number): string | undefined => (count > 1 ? `1 of ${count}` : undefined)
