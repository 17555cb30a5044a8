import { ChevronDown } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, type ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { MessageScrollerItem } from '../message-scroller/index.ts'

const NEAR_PX = 600

/** Sits above the oldest drawn turn, and requests older ones when the reader comes near. */
export function OlderTurns({ isLoading, onNear }: { isLoading: boolean; onNear: () => void }) {
  const sentinel = useRef<HTMLDivElement>(null)
  const latest = useRef(onNear)
  useLayoutEffect(() => {
    latest.current = onNear
  })
  useEffect(() => {
    const element = sentinel.current
    if (!element) return undefined
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.at(-1)?.isIntersecting) latest.current()
      },
      { root: element.closest('[data-slot=message-scroller-viewport]'), rootMargin: `${NEAR_PX}px 0px 0px 0px` },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return (
    <MessageScrollerItem className="grid h-6 place-items-center" ref={sentinel}>
      {isLoading && <Spinner className="size-3.5 text-muted-foreground" />}
    </MessageScrollerItem>
  )
}

type EarlierInTheChatProps = {
  children: ReactNode
  /** The number of messages, once all of them are loaded. */
  count?: number
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
}

/** The messages that a task received from its chat before it began, folded away. */
export function EarlierInTheChat({ children, count, isOpen, onOpenChange }: EarlierInTheChatProps) {
  const releaseAutoScroll = useReleaseAutoScroll()
  const toggle = () => {
    releaseAutoScroll()
    onOpenChange(!isOpen)
  }
  return (
    <>
      <MessageScrollerItem>
        <button
          aria-expanded={isOpen}
          className="flex h-7 w-full items-center gap-2 text-xs text-muted-foreground transition-colors select-none hover:text-foreground"
          onClick={toggle}
          type="button"
        >
          <span aria-hidden className="h-px flex-1 bg-border" />
          Earlier in the chat{count !== undefined && ` · ${count} ${count === 1 ? 'message' : 'messages'}`}
          <ChevronDown
            absoluteStrokeWidth
            aria-hidden
            className={cn('transition-transform duration-(--time-quick)', isOpen && 'rotate-180')}
            size={12}
            strokeWidth={1.5}
          />
          <span aria-hidden className="h-px flex-1 bg-border" />
        </button>
      </MessageScrollerItem>
      {children}
    </>
  )
}
