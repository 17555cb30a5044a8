import { ArrowDown } from 'lucide-react'
import {
  createContext,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ComponentProps,
  type ReactNode,
  type Ref,
} from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { selectSurface } from '../../../../kit/tools/select-surface.ts'
import { TranscriptScrollContext } from '../../../../kit/tools/transcript-scroll.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { ToolbarTooltip } from '../../../../kit/ui/toolbar-tooltip.tsx'
import { ScrollOwner } from './scroll-owner.ts'
import type { ScrollableEdges } from './settle.ts'

const ScrollOwnerContext = createContext<ScrollOwner | undefined>(undefined)

export function useScrollOwner(): ScrollOwner {
  const owner = useContext(ScrollOwnerContext)
  if (!owner) throw new Error('Pieces of the message scroller belong inside a MessageScrollerProvider')
  return owner
}

type MessageScrollerProviderProps = {
  /** Whether more can still arrive at the end. */
  autoScroll?: boolean
  /** Where the transcript opens. Later changes have no effect. */
  defaultScrollPosition?: 'start' | 'end'
  /** How many pixels of the previous content stay visible above a sent message. */
  scrollPreviousItemPeek?: number
  children?: ReactNode
}

/** Creates the object that controls a transcript's scroll position. Text that streams in doesn't re-render this component. */
export function MessageScrollerProvider({
  autoScroll = false,
  children,
  defaultScrollPosition = 'end',
  scrollPreviousItemPeek = 64,
}: MessageScrollerProviderProps) {
  const [owner] = useState(
    () => new ScrollOwner({ opensAt: defaultScrollPosition, settings: { anchorRoom: scrollPreviousItemPeek, autoScroll } }),
  )
  useLayoutEffect(
    () => owner.updateSettings({ anchorRoom: scrollPreviousItemPeek, autoScroll }),
    [autoScroll, owner, scrollPreviousItemPeek],
  )
  useLayoutEffect(() => {
    owner.connect()
    return owner.dispose
  }, [owner])
  return (
    <ScrollOwnerContext value={owner}>
      <TranscriptScrollContext value={owner.releaseAutoScroll}>{children}</TranscriptScrollContext>
    </ScrollOwnerContext>
  )
}

export type ScrollerCommands = Pick<ScrollOwner, 'armSlide' | 'releaseAutoScroll' | 'scrollToEnd' | 'scrollToMessage' | 'scrollToStart'>

/** The scroll commands of the surrounding transcript. The returned object never changes. */
export function useMessageScroller(): ScrollerCommands {
  const owner = useScrollOwner()
  return useMemo(() => {
    const { armSlide, releaseAutoScroll, scrollToEnd, scrollToMessage, scrollToStart } = owner
    return { armSlide, releaseAutoScroll, scrollToEnd, scrollToMessage, scrollToStart }
  }, [owner])
}

/** Tells at which edges there is more to scroll to. */
export function useMessageScrollerScrollable(): ScrollableEdges {
  const owner = useScrollOwner()
  const [edges, setEdges] = useState(owner.scrollable)
  // Subscribe in an effect: the controls at the edges may update a moment later.
  useEffect(() => {
    const take = () => setEdges(owner.scrollable())
    take()
    return owner.subscribe(take)
  }, [owner])
  return edges
}

type ElementRef = Ref<HTMLDivElement> | undefined

/** Gives one element both to the scroll owner and to the caller's ref. */
const useBothRefs = (own: (element: HTMLDivElement | null) => void, given: ElementRef) => useMemo(() => bothRefs(own, given), [given, own])

const bothRefs = (own: (element: HTMLDivElement | null) => void, given: ElementRef) => (element: HTMLDivElement) => {
  own(element)
  const release = tell(given, element)
  return () => {
    own(null)
    if (typeof release === 'function') release()
    else tell(given, null)
  }
}

function tell(ref: ElementRef, element: HTMLDivElement | null) {
  if (typeof ref === 'function') return ref(element)
  if (ref) ref.current = element
  return undefined
}

/** The frame around the viewport. It has `data-sliding` while the transcript slides to a sent message. */
export function MessageScroller({ className, ref, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="message-scroller"
      {...props}
      className={cn('group/scroller relative flex size-full min-h-0 flex-col overflow-hidden', className)}
      ref={useBothRefs(useScrollOwner().setRoot, ref)}
    />
  )
}

export function MessageScrollerViewport({ className, ref, ...props }: ComponentProps<'div'>) {
  return (
    <div
      aria-label="Messages"
      data-slot="message-scroller-viewport"
      onKeyDown={selectSurface}
      role="region"
      tabIndex={-1}
      {...props}
      className={cn(
        'relative min-h-0 flex-1 overflow-x-hidden overflow-y-auto overscroll-contain outline-none [scrollbar-gutter:stable]',
        // A selection may begin beside the text.
        'select-text [&_button]:select-none',
        className,
      )}
      ref={useBothRefs(useScrollOwner().setViewport, ref)}
    />
  )
}

/** The column of rows. Blank space below them leaves room for a growing reply. */
export function MessageScrollerContent({ children, className, ref, ...props }: ComponentProps<'div'>) {
  const owner = useScrollOwner()
  return (
    <div
      aria-relevant="additions"
      data-slot="message-scroller-content"
      role="log"
      {...props}
      className={cn('flex flex-col gap-2.5', className)}
      ref={useBothRefs(owner.setContent, ref)}
    >
      {children}
      <div aria-hidden className="shrink-0" data-message-scroller-spacer="" hidden ref={owner.setSpacer} />
    </div>
  )
}

type MessageScrollerItemProps = ComponentProps<'div'> & {
  messageId?: string
  /** The row starts a turn. Once sent, it comes to rest near the top of the view. */
  scrollAnchor?: boolean
}

export function MessageScrollerItem({ className, messageId, ref, scrollAnchor = false, ...props }: MessageScrollerItemProps) {
  const owner = useScrollOwner()
  const row = useRef<HTMLDivElement | null>(null)
  const keep = useCallback((element: HTMLDivElement | null) => void (row.current = element), [])
  useLayoutEffect(() => {
    const element = row.current
    owner.registerItem(messageId, element)
    return () => {
      owner.registerItem(messageId, null)
      if (element) owner.unregisterElement(element)
    }
  }, [messageId, owner])
  return (
    <div
      data-message-id={messageId}
      data-message-scroller-item=""
      data-scroll-anchor={scrollAnchor}
      data-slot="message-scroller-item"
      {...props}
      className={cn('shrink-0', className)}
      ref={useBothRefs(keep, ref)}
    />
  )
}

type MessageScrollerButtonProps = Omit<ComponentProps<typeof Button>, 'children' | 'onClick'> & {
  /** The agent is working at the end of the transcript. */
  busy?: boolean
  /** Something at the end waits for the person's answer. */
  waiting?: boolean
}

/** Scrolls to the end. It is shown while there is more below. */
export function MessageScrollerButton({ busy = false, className, waiting = false, ...props }: MessageScrollerButtonProps) {
  const { end } = useMessageScrollerScrollable()
  const { scrollToEnd } = useMessageScroller()
  const label = waiting ? 'Go to the question' : 'Go to the end'
  return (
    <ToolbarTooltip label={label}>
      <Button
        aria-hidden={!end}
        aria-label={label}
        size="icon"
        tabIndex={end ? undefined : -1}
        type="button"
        {...props}
        className={cn(
          'relative rounded-full transition-opacity group-data-sliding/scroller:invisible',
          !end && 'pointer-events-none opacity-0',
          className,
        )}
        onClick={() => scrollToEnd()}
      >
        {busy && end && (
          <span aria-hidden className="absolute inset-0">
            <Spinner className="size-7 text-brand-ink" delay={0} thickness={1.5} />
          </span>
        )}
        <ArrowDown absoluteStrokeWidth size={16} strokeWidth={1.5} />
        {waiting && <span aria-hidden className="absolute -top-0.5 -right-0.5 size-[7px] rounded-full bg-warning ring-2 ring-background" />}
      </Button>
    </ToolbarTooltip>
  )
}
