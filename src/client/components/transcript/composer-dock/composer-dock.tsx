import { useContext, useEffect, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { cn } from '../../../lib/cn.ts'
import { FOLD_MS } from '../../../lib/motion.ts'
import { focusDockedCard, FocusReplyBoxContext } from './dock-focus.ts'

type ComposerDockProps<Card> = {
  /** The card that waits for the person now. */
  first: Card | undefined
  /** Draws it; a card that is leaving folds away as it last was. */
  children: (card: Card, isLeaving: boolean) => ReactNode
}

/**
 * The place over the reply box for what the chat waits on. It opens and folds frame by frame, so that the transcript above moves
 * with it, and the keyboard goes with the cards: into the next one, and after the last into the reply box.
 */
export function ComposerDock<Card extends { id: string }>({ children, first }: ComposerDockProps<Card>) {
  const dock = useRef<HTMLDivElement>(null)
  const shown = useShownCard(first)
  const isLeaving = first === undefined
  const noteKeyboard = useKeyboardWithCards(dock, first?.id)
  useLayoutEffect(() => {
    // Not as it is drawn: the browser would take the keyboard from the card before it could be handed on.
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

/** The first card, or the one that has just gone, for as long as the dock folds. */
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

/** Answers what a card calls as it goes, with whether it held the keyboard. */
function useKeyboardWithCards(dock: RefObject<HTMLDivElement | null>, id: string | undefined): (hadKeyboard: boolean) => void {
  const focusReplyBox = useContext(FocusReplyBoxContext)
  const hadKeyboard = useRef(false)
  const before = useRef(id)
  useLayoutEffect(() => {
    if (before.current === id) return
    const wasIn = before.current !== undefined && (hadKeyboard.current || dock.current?.contains(document.activeElement))
    before.current = id
    hadKeyboard.current = false
    if (!wasIn) return
    if (id === undefined || !dock.current || !focusDockedCard(dock.current)) focusReplyBox()
  }, [dock, focusReplyBox, id])
  return (had) => void (hadKeyboard.current = had)
}

/** Notices whether the keyboard is in a card at the last moment before it is taken out. */
function CardPlace({ children, onLeave }: { children: ReactNode; onLeave: (hadKeyboard: boolean) => void }) {
  const place = useRef<HTMLDivElement>(null)
  const leave = useRef(onLeave)
  useLayoutEffect(() => void (leave.current = onLeave))
  useLayoutEffect(() => {
    const element = place.current
    return () => leave.current(element?.contains(document.activeElement) ?? false)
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

/** Takes its content's height, and goes from one height to the next on the curve of the transcript's folds. */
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
        // The card's shadow shows beside it, and nothing of it under the edge from which it comes.
        (isMoving || isClosed) && '[clip-path:inset(-24px_-24px_0_-24px)]',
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

/** A card with the edges of those that wait beneath it. However much an agent writes into one, the reply box stays in sight. */
export const DockedCard = ({ children, className, count }: { children: ReactNode; className?: string; count: number }) => (
  <>
    <section
      className={cn(
        'relative z-2 max-h-[calc(var(--conversation-height,40rem)*0.6)] overflow-y-auto overscroll-contain rounded-2xl bg-card px-4 py-3.5 shadow-md',
        className,
      )}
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

/** Where a card stands among those that wait; nothing to say for the only one. */
export const placeAmong = (count: number): string | undefined => (count > 1 ? `1 of ${count}` : undefined)
