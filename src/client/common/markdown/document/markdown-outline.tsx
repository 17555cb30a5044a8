import { List, ListX, type LucideIcon } from 'lucide-react'
import { memo, useContext, useEffect, useRef, useState } from 'react'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { isPersonTyping } from '../../../kit/keyboard-focus/person-writes.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { IconButton } from '../../../kit/ui/icon-button.tsx'
import { flashJumpTarget } from '../../../kit/tools/hash-links.ts'
import { ACTS } from '../../tabs/places/held-line.ts'
import { useActiveHeading, useMarkdownHeadings } from './headings.ts'

/** The space above a heading after jumping to it. */
const HEADING_SCROLL_MARGIN = 24
/** How far below the upper edge a heading counts as reached. Slightly more than the scroll margin. */
const ACTIVE_TOLERANCE = 32
/** The space around an entry that is scrolled into view. */
const REVEAL_MARGIN = 32
const BAR_WIDTH_BY_DEPTH = [16, 12, 8, 6, 4, 4]
/** From this width of the row, the outline has its own column. */
const WIDE_MIN_WIDTH = 896
const SCROLLBAR_CLEARANCE = 12
/** Content out of view gets its real height only when it is scrolled to, which moves the heading again. */
const SETTLING_FRAMES = 3
/** An outline with a single heading isn't useful. */
const MIN_HEADINGS = 2

/** The outline's form: a column of text, text over the margin, or only bars in the margin. */
type Shape = 'column' | 'words' | 'bars'

const LISTS: Readonly<Record<Shape, string>> = {
  column: 'mt-8 w-50 self-start',
  words: 'w-60 rounded-xl bg-popover p-1.5 shadow-float-sm',
  bars: 'py-2 pl-3',
}
const ENTRIES: Readonly<Record<Shape, string>> = {
  column:
    'h-7 border-l-2 border-border pr-2.5 text-muted-foreground hover:text-foreground aria-[current]:border-foreground aria-[current]:font-medium aria-[current]:text-foreground',
  words: 'h-7 rounded-sm pr-2.5 text-soft-foreground hover:bg-accent aria-[current]:font-medium aria-[current]:text-foreground',
  bars: 'h-[11px] justify-end',
}

type MarkdownOutlineProps = {
  /** The element that contains the document and the outline. */
  row: HTMLElement
  scroller: HTMLElement
}

/** The list of headings beside a text. It marks the section being read, and a click jumps to another. */
export function MarkdownOutline({ row, scroller }: MarkdownOutlineProps) {
  const zoom = useContext(AppZoomContext)
  const headings = useMarkdownHeadings(scroller)
  const active = useActiveHeading(headings, scroller, ACTIVE_TOLERANCE * Math.max(1, zoom))
  const { height, scrollbarWidth, width } = useOutlineLayout(scroller, row)
  const { selected, select } = useSelected(scroller)
  const [pinned, setPinned] = useState(false)
  const [isPointed, setPointed] = useState(false)
  const [isPutAway, setPutAway] = useState(false)
  const outline = useRef<HTMLElement>(null)
  const list = useRef<HTMLOListElement>(null)
  const current = selected !== undefined && selected < headings.length ? selected : active
  const isWide = width >= WIDE_MIN_WIDTH
  const shape: Shape = isWide && !isPutAway ? 'column' : pinned || isPointed ? 'words' : 'bars'

  const hasOutline = headings.length >= MIN_HEADINGS
  const [hadOutline, setHadOutline] = useState(hasOutline)
  if (hasOutline !== hadOutline) {
    setHadOutline(hasOutline)
    // If the person has just typed a heading, a new column would shift the text while they write.
    setPutAway(isPersonTyping() && row.contains(document.activeElement))
  }

  useEffect(() => {
    if (!pinned) return undefined
    const onPress = ({ target }: PointerEvent) => {
      if (!(target instanceof Node && outline.current?.contains(target))) setPinned(false)
    }
    document.addEventListener('pointerdown', onPress, { capture: true })
    return () => document.removeEventListener('pointerdown', onPress, { capture: true })
  }, [pinned])

  useEffect(() => {
    const item = list.current?.children[current]
    if (list.current && item instanceof HTMLElement) revealWithin(list.current, item)
  }, [current, height, shape])

  const jumpTo = (index: number) => {
    const heading = headings.at(index)
    if (!heading) return
    setPinned(false)
    select(index, () => {
      if (!heading.element.isConnected) return scroller.scrollTop
      // Boxes are measured on the screen, offsets count in the zoomed layout's own pixels.
      const distance = (heading.element.getBoundingClientRect().top - scroller.getBoundingClientRect().top) / scroller.currentCSSZoom
      const farthest = scroller.scrollHeight - scroller.clientHeight
      return Math.min(Math.max(0, scroller.scrollTop + distance - HEADING_SCROLL_MARGIN), farthest)
    })
    flashJumpTarget(heading.element)
  }

  if (!hasOutline || !height) return null
  const depths = outlineDepths(headings.map(({ level }) => level))
  return (
    <div className={cn('pointer-events-none in-[[inert]]:hidden', shape === 'column' ? 'flex-none' : 'absolute inset-y-0 right-0')}>
      <nav
        aria-label="Outline"
        className="pointer-events-none sticky top-0 z-10 flex items-center justify-end"
        ref={outline}
        style={{ height, paddingRight: Math.max(SCROLLBAR_CLEARANCE - scrollbarWidth, 4) }}
      >
        <ol
          className={cn('pointer-events-auto relative overflow-y-auto overscroll-contain text-sm [scrollbar-width:none]', LISTS[shape])}
          onBlur={() => setPointed(false)}
          onClick={({ currentTarget, target }) =>
            jumpTo(Array.from(currentTarget.children).findIndex((entry) => target instanceof Node && entry.contains(target)))
          }
          onFocus={({ target }) => target.matches(':focus-visible') && setPointed(true)}
          onPointerEnter={() => setPointed(true)}
          onPointerLeave={() => setPointed(false)}
          ref={list}
          style={{ maxHeight: height - 88 }}
        >
          {headings.map(({ text }, index) => (
            <Entry {...depths[index]} isCurrent={index === current} key={index} shape={shape} text={text} />
          ))}
        </ol>
        <OutlineToggle
          className="pointer-events-auto"
          icon={shape === 'bars' ? List : ListX}
          label={shape === 'bars' ? 'Show outline' : 'Hide outline'}
          onClick={() => (isWide ? setPutAway(!isPutAway) : setPinned(!pinned))}
        />
      </nav>
    </div>
  )
}

type EntryProps = { depth: number; indent: number; isCurrent: boolean; shape: Shape; text: string }

/** Memoized, so that only two of hundreds of headings render while the reader moves on. */
const Entry = memo(({ depth, indent, isCurrent, shape, text }: EntryProps) => (
  <li>
    <button
      aria-current={isCurrent ? 'location' : undefined}
      className={cn('group flex w-full items-center text-left outline-none focus-visible:bg-accent', ENTRIES[shape])}
      style={shape === 'bars' ? undefined : { paddingLeft: 10 + 12 * indent }}
      title={shape === 'bars' ? undefined : text}
      type="button"
    >
      {shape === 'bars' && (
        <i
          className="h-0.5 rounded-full bg-input opacity-70 group-aria-[current]:bg-foreground group-aria-[current]:opacity-100"
          style={{ width: BAR_WIDTH_BY_DEPTH[depth] }}
        />
      )}
      <span className={shape === 'bars' ? 'sr-only' : 'truncate'}>{text}</span>
    </button>
  </li>
))

type OutlineToggleProps = { className?: string; icon: LucideIcon; label: string; onClick: () => void }

/** The button in the document's corner that shows and hides the outline. It is more visible while the pointer is over the document. */
const OutlineToggle = ({ className, icon, label, onClick }: OutlineToggleProps) => (
  <IconButton
    className={cn(
      'absolute top-2.5 right-2 size-6 bg-background p-0 opacity-0 transition-opacity group-hover/document:opacity-100 focus-visible:opacity-100',
      className,
    )}
    icon={icon}
    onClick={onClick}
    tooltip={label}
    variant="ghost-toolbar"
  />
)

/**
 * The heading that the person last jumped to. It stays marked until they scroll, even if the text is too short for it to reach the upper
 * edge.
 */
function useSelected(scroller: HTMLElement) {
  const [selected, setSelected] = useState<number>()
  /** From a jump until the person does something. */
  const isHolding = useRef(false)
  const settling = useRef(0)
  useEffect(() => {
    const mounted = new AbortController()
    const { signal } = mounted
    const release = () => {
      isHolding.current = false
      cancelAnimationFrame(settling.current)
    }
    for (const type of ACTS) document.addEventListener(type, release, { capture: true, passive: true, signal })
    scroller.addEventListener('scroll', () => !isHolding.current && setSelected(undefined), { passive: true, signal })
    return () => {
      release()
      mounted.abort()
    }
  }, [scroller])
  const select = (index: number, topOf: () => number) => {
    setSelected(index)
    isHolding.current = true
    cancelAnimationFrame(settling.current)
    // A scroll that is still under way, such as by Page Down, would go on from there. Beginning another one ends it.
    scroller.scrollTo({ behavior: 'smooth', top: topOf() })
    goTo(topOf, SETTLING_FRAMES)
  }
  const goTo = (topOf: () => number, framesLeft: number) => {
    scroller.scrollTo({ behavior: 'instant', top: topOf() })
    if (framesLeft) settling.current = requestAnimationFrame(() => goTo(topOf, framesLeft - 1))
  }
  return { selected, select }
}

/** Scrolls a list only as far as needed to show an entry and some of its neighbours. */
function revealWithin(list: HTMLElement, { offsetHeight, offsetTop }: HTMLElement): void {
  if (offsetTop - REVEAL_MARGIN < list.scrollTop) list.scrollTop = offsetTop - REVEAL_MARGIN
  else if (offsetTop + offsetHeight + REVEAL_MARGIN > list.scrollTop + list.clientHeight)
    list.scrollTop = offsetTop + offsetHeight + REVEAL_MARGIN - list.clientHeight
}

/**
 * The depth of each heading, from 0, and the indentation of its text. The headings below a single title aren't indented more than the
 * title.
 */
function outlineDepths(levels: readonly number[]): { depth: number; indent: number }[] {
  const highest = Math.min(...new Set(levels))
  const isTitled = levels[0] === highest && !levels.includes(highest, 1)
  return levels.map((level) => ({ depth: level - highest, indent: Math.max(0, level - highest - Number(isTitled)) }))
}

const UNKNOWN = { height: 0, scrollbarWidth: 0, width: 0 }

/** The space for an outline, in layout pixels. It is the width of the row, which the outline's own column doesn't change. */
function useOutlineLayout(scroller: HTMLElement, row: HTMLElement): Readonly<typeof UNKNOWN> {
  const [layout, setLayout] = useState(UNKNOWN)
  useEffect(() => {
    const observer = new ResizeObserver(() => {
      const { clientHeight: height, clientWidth, offsetWidth } = scroller
      const next = { height, scrollbarWidth: offsetWidth - clientWidth, width: row.offsetWidth }
      setLayout((shown) =>
        shown.height === next.height && shown.scrollbarWidth === next.scrollbarWidth && shown.width === next.width ? shown : next,
      )
    })
    for (const element of [scroller, row]) observer.observe(element)
    return () => observer.disconnect()
  }, [row, scroller])
  return layout
}
