import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { liveRange, useFindHighlights } from '../../../kit/find/find-highlights.ts'
import { keptPlace } from '../../../kit/find/step-find.ts'

type TextFindOptions = {
  /** The element to search. Null until it exists. */
  content: HTMLElement | null
  scroller: HTMLElement | null
}

/** Searches the visible text of a scrolling surface, and moves between the matches. */
export function useTextFind({ content, scroller }: TextFindOptions) {
  const zoom = useContext(AppZoomContext)
  const [words, setWords] = useState('')
  const [current, setCurrent] = useState<Range>()
  const [active, setActive] = useState(0)
  const ranges = useFindHighlights(content, words, active)
  const activeNow = keptPlace(ranges, current)
  if (activeNow !== active) setActive(activeNow)

  const show = (place: StaticRange | undefined) => {
    const match = place && liveRange(place)
    setCurrent(match)
    if (match && scroller) reveal(match, scroller, zoom)
  }
  // A search for new words starts at the previous match, or else at the visible part. If only the text has changed, the position stays.
  const isNewSearch = useRef(false)
  const begin = useEffectEvent(() => {
    if (!isNewSearch.current || !ranges.length || !scroller) return
    isNewSearch.current = false
    const isReading = current !== undefined && isShown(current, scroller, zoom)
    show(isReading ? ranges[activeNow] : firstShown(ranges, scroller, zoom))
  })
  useEffect(() => begin(), [ranges])

  return {
    /** The position among the matches, as text. */
    found: !words ? '' : ranges.length ? `${activeNow + 1} of ${ranges.length}` : 'No matches',
    hasMatches: ranges.length > 0,
    /** The match on which the person is. */
    match: ranges.length ? current : undefined,
    onWords: (next: string) => {
      isNewSearch.current = true
      setWords(next)
    },
    ranges,
    step: (isForward: boolean) => {
      if (ranges.length) show(ranges.at((activeNow + (isForward ? 1 : -1)) % ranges.length))
    },
    words,
  }
}

/** The height that the search card covers at the top of the view. */
const CARD_ROOM = 56

function isShown(match: Range, scroller: HTMLElement, zoom: number): boolean {
  const view = scroller.getBoundingClientRect()
  const { bottom, top } = match.getBoundingClientRect()
  return top >= view.top + CARD_ROOM * zoom && bottom <= view.bottom
}

/** The first match in view or below it, or else the last one above. The matches are in order from top to bottom. */
function firstShown(ranges: readonly StaticRange[], scroller: HTMLElement, zoom: number): StaticRange | undefined {
  const view = scroller.getBoundingClientRect()
  const from = view.top + CARD_ROOM * zoom
  const probe = document.createRange()
  let [low, high] = [0, ranges.length]
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    if (matchBounds(ranges[middle], view, probe).top >= from) high = middle
    else low = middle + 1
  }
  return ranges[low] ?? ranges.at(-1)
}

/**
 * The bounds of a match. In a text being edited, a match out of view gets the bounds of its block, because measuring it would force the
 * browser to lay out that block.
 */
export function matchBounds(range: StaticRange, view: DOMRect, probe: Range): DOMRect {
  const block = range.startContainer.parentElement?.closest('.ProseMirror > *')?.getBoundingClientRect()
  return block && (block.bottom < view.top || block.top > view.bottom) ? block : liveRange(range, probe).getBoundingClientRect()
}

/** Content out of view gets its real height only when it is scrolled to, which moves the match again. */
const SETTLING_FRAMES = 3

/** Scrolls a match to the middle, unless it is already visible. */
function reveal(match: Range, scroller: HTMLElement, zoom: number, framesLeft = SETTLING_FRAMES): void {
  // Code is highlighted when it comes near the view. That replaces its text, and the match with it.
  if (match.collapsed) return
  if (framesLeft) requestAnimationFrame(() => match.startContainer.isConnected && reveal(match, scroller, zoom, framesLeft - 1))
  const wasShown = isShown(match, scroller, zoom)
  // Long lines of code scroll horizontally by themselves.
  match.startContainer.parentElement?.scrollIntoView({ behavior: 'instant', block: 'nearest', inline: 'nearest' })
  if (wasShown) return
  const view = scroller.getBoundingClientRect()
  const box = match.getBoundingClientRect()
  scroller.scrollBy({ behavior: 'instant', top: ((box.top + box.bottom) / 2 - (view.top + view.bottom) / 2) / zoom })
}
