import { WrapText } from 'lucide-react'
import { useLayoutEffect, useRef, useState, type FocusEvent, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { useExpandedBlock } from '../../../../kit/find/sought-words.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { BlockExpandButton, BlockToolbarButton } from '../../../../common/code-blocks/block-buttons.tsx'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import { ToolCardCopyButton, ToolCardOverlay } from './tool-card.tsx'

type ToolCardSectionProps = {
  children?: ReactNode
  className?: string
  /** Set if another section follows. */
  borderBottom?: boolean
  /** The maximum height of a long section until the reader expands it. */
  collapsedHeight?: number
  copyText?: string
  /** Lets the reader turn line wrapping on and off. */
  wrappable?: boolean
  /** Whether lines wrap at first. */
  startsWrapped?: boolean
  /** While the section is collapsed, keeps the end visible, where new text arrives. */
  showsEnd?: boolean
}

/** If collapsing would hide less than this, the button would take more space than it saves. */
const SPARED_PX = 48

/** A section of a card, with its controls in the corner. */
export function ToolCardSection(props: ToolCardSectionProps) {
  const {
    borderBottom = false,
    children,
    className,
    collapsedHeight,
    copyText,
    showsEnd = false,
    startsWrapped = false,
    wrappable = false,
  } = props
  const [isWrapped, setWrapped] = useState(startsWrapped)
  const { content, isTall } = useIsTallerThan(collapsedHeight)
  const [isExpanded, setExpanded] = useExpandedBlock(() => content.current?.textContent)
  const releaseAutoScroll = useReleaseAutoScroll()
  const section = useRef<HTMLDivElement>(null)
  const isFolded = isTall && !isExpanded
  const toggle = () => {
    releaseAutoScroll()
    flushSync(() => setExpanded(!isExpanded))
    // After collapsing a long section from far down, the view would otherwise show what follows it.
    if (isExpanded) section.current?.scrollIntoView({ block: 'nearest' })
  }
  const showFocused = ({ currentTarget, target }: FocusEvent<HTMLElement>) => {
    if (!target.matches(':focus-visible') || !isFoldedAway(target, currentTarget)) return
    releaseAutoScroll()
    setExpanded(true)
    requestAnimationFrame(() => target.scrollIntoView({ block: 'nearest' }))
  }
  return (
    <div
      className={cn('group/section relative scroll-mt-20', borderBottom && 'border-b border-border', className)}
      data-wrapped={isWrapped || undefined}
      ref={section}
    >
      <div
        className={cn(
          isFolded && 'flex flex-col overflow-hidden',
          isFolded &&
            (showsEnd
              ? 'justify-end mask-[linear-gradient(transparent,#000_3rem)]'
              : 'mask-[linear-gradient(#000_calc(100%-5rem),transparent)]'),
        )}
        onFocus={isFolded ? showFocused : undefined}
        style={isFolded ? { height: collapsedHeight } : undefined}
      >
        <div className="shrink-0" ref={content}>
          {children}
        </div>
      </div>
      {isTall && (
        // The collapse button stays in view while the section is taller than the view. It keeps clear of the button that scrolls to the end
        // of the chat.
        <div
          className={cn(
            'pointer-events-none flex justify-center',
            isExpanded ? 'sticky bottom-14 pb-2' : showsEnd ? 'absolute inset-x-0 top-2' : 'absolute inset-x-0 bottom-2',
          )}
        >
          <BlockExpandButton className="pointer-events-auto static translate-x-0" isExpanded={isExpanded} onToggle={toggle} />
        </div>
      )}
      {(copyText !== undefined || wrappable) && (
        <ToolCardOverlay>
          {wrappable && (
            <BlockToolbarButton icon={WrapText} label="Wrap lines" onClick={() => setWrapped(!isWrapped)} pressed={isWrapped} />
          )}
          {copyText !== undefined && <ToolCardCopyButton text={copyText} />}
        </ToolCardOverlay>
      )}
    </div>
  )
}

/** Whether a collapsed section hides an element. An element taller than the section, such as scrolling code, counts as partly visible. */
function isFoldedAway(element: HTMLElement, region: HTMLElement): boolean {
  const at = element.getBoundingClientRect()
  const shown = region.getBoundingClientRect()
  return at.height < shown.height && (region.scrollTop > 0 || at.top < shown.top || at.bottom > shown.bottom)
}

function useIsTallerThan(height: number | undefined) {
  const content = useRef<HTMLDivElement>(null)
  const [isTall, setTall] = useState(false)
  useLayoutEffect(() => {
    const element = content.current
    if (!element || height === undefined) return undefined
    const measure = () => setTall(element.offsetHeight > height + SPARED_PX)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [height])
  return { content, isTall: isTall && height !== undefined }
}
