import { AnimatePresence, usePresence } from 'motion/react'
import { createContext, use, useEffect, useMemo, useRef, useState, type AnimationEvent, type ReactNode } from 'react'
import { focusQuietly } from '../../window/keyboard-home/focus-quietly.ts'

/** How setup has moved: after an answer, after Back, or within one picture. */
type Move = 'forward' | 'backward' | 'still'

/** Knows the picture on show, out of which the next one's pieces fly. */
type HeroRegistry = {
  /** Takes the place of the picture before, which it answers. */
  take: (picture: HTMLElement) => HTMLElement | undefined
  /** The picture goes. Another one may have its place already. */
  giveUp: (picture: HTMLElement) => void
}
function createHeroRegistry(): HeroRegistry {
  let shown: HTMLElement | undefined
  return {
    take(picture) {
      const before = shown
      shown = picture
      return before
    },
    giveUp(picture) {
      if (shown === picture) shown = undefined
    },
  }
}

/** What pages share with the one before them. */
type PageSwitch = {
  move: Move | undefined
  heroes: HeroRegistry
  /** The page on show and the one before it draw the same pieces. */
  sharesPicture: boolean
}
export const PageSwitchContext = createContext<PageSwitch | undefined>(undefined)

type SetupPageSwitchProps = {
  /** Names the page. */
  page: string
  /** Grows as the flow goes on. */
  depth: number
  /** Pages of one picture's name have pieces in common. */
  picture?: string
  children: ReactNode
}

/** Shows one page at a time. The one that leaves and the one that comes lie over each other, so nothing between them moves. */
export function SetupPageSwitch({ children, depth, page, picture }: SetupPageSwitchProps) {
  const [heroes] = useState(createHeroRegistry)
  const [shown, setShown] = useState<{ depth: number; move?: Move; page: string; picture?: string }>({ depth, page, picture })
  if (shown.page !== page) {
    const sharesPicture = picture !== undefined && shown.picture === picture
    setShown({ depth, page, picture, move: sharesPicture ? 'still' : depth < shown.depth ? 'backward' : 'forward' })
  }
  const { move } = shown
  const value = useMemo((): PageSwitch => ({ heroes, move, sharesPicture: move === 'still' }), [heroes, move])
  return (
    <PageSwitchContext value={value}>
      <div className="relative min-h-0 flex-1 overflow-clip">
        <AnimatePresence>
          <PageFrame key={page}>{children}</PageFrame>
        </AnimatePresence>
      </div>
    </PageSwitchContext>
  )
}

/** A page whose animation never ends is taken away all the same. */
const LONGEST_LEAVE_MS = 600

/** One page in the switch, until it has left. */
function PageFrame({ children }: { children: ReactNode }) {
  const move = use(PageSwitchContext)?.move
  const [arrivedBy] = useState(move)
  const [isPresent, removed] = usePresence()
  const frame = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isPresent) return takeKeyboard(frame.current)
    const timer = setTimeout(removed, LONGEST_LEAVE_MS)
    return () => clearTimeout(timer)
  }, [isPresent, removed])
  const ended = ({ animationName, currentTarget, target }: AnimationEvent) => {
    if (!isPresent && target === currentTarget && animationName.startsWith('setup-page-out')) removed()
  }
  return (
    <div
      className="absolute inset-0 flex flex-col outline-none [container-type:size]"
      data-setup-leaving={isPresent ? undefined : (move ?? 'forward')}
      data-setup-page={arrivedBy ?? 'first'}
      inert={!isPresent}
      onAnimationEnd={ended}
      ref={frame}
      style={isPresent ? undefined : { pointerEvents: 'none' }}
      tabIndex={-1}
    >
      {children}
    </div>
  )
}

/** A page's way on, or where it is filled in. */
const WAY = '[data-way-on]:not(:disabled), [data-way-in] :is(button, input):not(:disabled)'

/**
 * The button that led here has gone, and the keyboard with it. It gets the page's way on as soon as that is open; until then the page
 * itself has it, so that Tab goes on from there.
 */
function takeKeyboard(frame: HTMLElement | null) {
  if (!frame) return undefined
  const take = () => {
    const holder = document.activeElement
    const isFree = !holder || holder.contains(frame) || holder.closest('[inert]') !== null
    if (!isFree) return watch.disconnect()
    const way = Array.from(frame.querySelectorAll<HTMLElement>(WAY)).find((each) => !each.closest('[inert]'))
    if (way ?? holder !== frame) focusQuietly(way ?? frame)
    if (way) watch.disconnect()
  }
  const watch = new MutationObserver(take)
  watch.observe(frame, { attributeFilter: ['disabled'], attributes: true, childList: true, subtree: true })
  take()
  return () => watch.disconnect()
}
