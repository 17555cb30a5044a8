/*
 * Lets an address choose what a debug page shows: a scroll position, a state or a tab. The
 * scroller stores its offset per history step and restores it when that step returns. A state
 * compares its id with the requested one, then either scrolls into view with a passing outline or
 * moves into the frame's layer. Tabs are chosen by the address too, directly or through the
 * requested state.
 */
import { useContext, useEffect, useLayoutEffect, useRef, useState, type ComponentProps, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../../kit/tools/cn.ts'
import { useDebugAddress, useDebugSearch, type DebugSearch } from './debug-address.ts'
import { DebugSlotsContext } from './debug-header.tsx'
import { getDebugPage, type DebugPage } from './pages.ts'

/**
 * Milliseconds for which the outline stays and the scrolling follows a moving element.
 */
const MARKED_MS = 1600
const SCROLLER = '[data-scroll-restoration-id]'

/** The scroll positions by history step. Back restores a page's position, and a newly opened page starts at the top. */
const offsets = new Map<string, number>()

/** The scrolling area of a page. */
export function DebugPageScroller({ children, className, ...props }: ComponentProps<'div'>) {
  const { pathname, step = '' } = useDebugAddress()
  const area = useRef<HTMLDivElement>(null)
  const key = `${step} ${pathname}`
  // A layout effect sets the offset before the browser paints, so the page is not seen at a wrong
  // position. It also runs before the effect that scrolls to a requested state, which therefore
  // has the last word.
  useLayoutEffect(() => {
    area.current?.scrollTo({ top: offsets.get(key) ?? 0 })
  }, [key])
  return (
    <div
      {...props}
      className={cn('relative size-full overflow-x-hidden overflow-y-auto', className)}
      data-scroll-restoration-id={pathname}
      onScroll={({ currentTarget }) => void offsets.set(key, currentTarget.scrollTop)}
      ref={area}
    >
      {children}
    </div>
  )
}

type DebugStateProps = { id: string; children: ReactNode; className?: string }

/** One state of a page. The address can scroll to it, or show it alone. */
export function DebugState({ children, className, id }: DebugStateProps) {
  const { alone, state } = useDebugSearch()
  const layer = useContext(DebugSlotsContext).alone
  const isAsked = state === id
  const element = useRef<HTMLDivElement>(null)
  // Called before the return below, since React needs the same hooks in each render. A state shown
  // alone gets no mark.
  const isMarked = useMarkWhile(isAsked && !alone, element)
  // Until the frame's layer exists, the state is drawn at its usual place.
  if (isAsked && alone && layer) {
    return createPortal(
      <div className={className} data-debug-state={id}>
        {children}
      </div>,
      layer,
    )
  }
  return (
    <div
      className={cn(
        'rounded-xl outline-2 outline-offset-8 transition-[outline-color] duration-700',
        isMarked ? 'outline-brand' : 'outline-transparent',
        className,
      )}
      data-debug-state={id}
      ref={element}
    >
      {children}
    </div>
  )
}

/** Scrolls to the requested element and highlights it for a moment. */
function useMarkWhile(isAsked: boolean, element: { current: HTMLElement | null }): boolean {
  const [isOver, setOver] = useState(false)
  useEffect(() => {
    if (!isAsked) return undefined
    const show = () => element.current?.scrollIntoView({ block: 'center' })
    show()
    // Components that load later can move the element.
    const growth = new ResizeObserver(show)
    // Watches the element and what surrounds it, up to the scroller. An observer reports changes
    // of size, not of position, so content that grows above the element is noticed only through an
    // ancestor that grows with it.
    for (let around = element.current; around && !around.matches(SCROLLER); around = around.parentElement) growth.observe(around)
    // The observer stops as well, so that later growth does not pull the reader back.
    const timer = setTimeout(() => {
      growth.disconnect()
      setOver(true)
    }, MARKED_MS)
    // Runs when the state is no longer requested or leaves the page. Resetting the flag lets the
    // next request show its mark again.
    return () => {
      growth.disconnect()
      clearTimeout(timer)
      setOver(false)
    }
  }, [element, isAsked])
  return isAsked && !isOver
}

/** The tab of a page that this address selects. */
export function debugTabOf({ states = [], tabs = [] }: Pick<DebugPage, 'states' | 'tabs'>, search: DebugSearch): string {
  const has = (id: string | undefined) => tabs.some((tab) => tab.id === id)
  const ofState = states.find(({ id }) => id === search.state)?.tab
  // The first id that is really one of the page's tabs wins. An unknown tab therefore gives way to
  // that of the state, then to the first tab. A page without tabs gives an empty string.
  return [search.tab, ofState].find(has) ?? tabs[0]?.id ?? ''
}

export const useDebugTab = (pageId: string): string => debugTabOf(getDebugPage(pageId), useDebugSearch())

/** A page's tabs, below the header. */
export function DebugTabBar({ pageId }: { pageId: string }) {
  const { tabs = [], to } = getDebugPage(pageId)
  // A click passes only the tab, so a requested state is dropped from the address.
  const { go } = useDebugAddress()
  const shown = useDebugTab(pageId)
  return (
    <div className="flex h-10 shrink-0 items-stretch gap-5 border-b border-border px-6 text-sm" role="tablist">
      {tabs.map(({ id, label }) => (
        <button
          aria-selected={id === shown}
          className={cn(
            '-mb-px border-b-2',
            id === shown ? 'border-foreground font-medium' : 'border-transparent text-muted-foreground hover:text-foreground',
          )}
          key={id}
          onClick={() => go(to, { tab: id })}
          role="tab"
          type="button"
        >
          {label}
        </button>
      ))}
    </div>
  )
}
