import { AnimatePresence, usePresence } from 'motion/react'
import { createContext, use, useEffect, useMemo, useRef, useState, type AnimationEvent, type ReactNode } from 'react'
import { focusQuietly } from '../../../kit/keyboard-focus/focus-quietly.ts'

/** The direction of the last change of page. `still` keeps the same picture. */
type Move = 'forward' | 'backward' | 'still'

/** Knows the current picture, so that its pieces can fly to their places in the next one. */
type HeroRegistry = {
  /** Registers a picture as the current one, and returns the previous one. */
  take: (picture: HTMLElement) => HTMLElement | undefined
  /** Removes a picture, unless another one has already replaced it. */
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

/** What a page knows about the one before it. */
type PageSwitch = {
  move: Move | undefined
  heroes: HeroRegistry
  /** Whether the current page and the previous one show the same pieces. */
  sharesPicture: boolean
}
export const PageSwitchContext = createContext<PageSwitch | undefined>(undefined)

type SetupPageSwitchProps = {
  page: string
  /** Increases from page to page, to tell forward from back. */
  depth: number
  /** Pages with the same value share pieces of their pictures. */
  picture?: string
  children: ReactNode
}

/** Shows one page at a time. During a change, both pages lie on top of each other, so that nothing around them moves. */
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

/** After this long a page is removed, even if its animation never ends. */
const LONGEST_LEAVE_MS = 600

/** A page in the switch, until it has left. */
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

/** The button that leads on from a page, or the control to fill in. */
const WAY = '[data-way-on]:not(:disabled), [data-way-in] :is(button, input):not(:disabled)'

/**
 * The button that led here is gone, and the focus with it. Focuses the page's main control as soon as that is enabled. Until then the page
 * itself has the focus, so that Tab continues from there.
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
