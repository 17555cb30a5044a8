import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react'
import { AppZoomContext } from '../../../hooks/use-app-zoom-style.ts'
import { liveRange, useFindHighlights } from '../../../lib/find-highlights.ts'
import { keptPlace } from '../../transcript/find/step-find.ts'

type TextFindOptions = {
  /** What is searched; nothing while it is not there yet. */
  content: HTMLElement | null
  scroller: HTMLElement | null
}

/** Finds in the drawn text of a surface that scrolls, and goes from match to match. */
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
  // What is found for new words begins at the match before, or else where the person reads. The same words found anew, in a text that changed, move nothing.
  const isNewSearch = useRef(false)
  const begin = useEffectEvent(() => {
    if (!isNewSearch.current || !ranges.length || !scroller) return
    isNewSearch.current = false
    const isReading = current !== undefined && isShown(current, scroller, zoom)
    show(isReading ? ranges[activeNow] : firstShown(ranges, scroller, zoom))
  })
  useEffect(() => begin(), [ranges])

  return {
    /** Where the person stands among the matches, in words. */
    found: !words ? '' : ranges.length ? `${activeNow + 1} of ${ranges.length}` : 'No matches',
    hasMatches: ranges.length > 0,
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

/** The room that the card takes from the top of the view. */
const CARD_ROOM = 56

function isShown(match: Range, scroller: HTMLElement, zoom: number): boolean {
  const view = scroller.getBoundingClientRect()
  const { bottom, top } = match.getBoundingClientRect()
  return top >= view.top + CARD_ROOM * zoom && bottom <= view.bottom
}

/** The first match in view or below it, else the last one above. They follow each other from top to bottom. */
function firstShown(ranges: readonly StaticRange[], scroller: HTMLElement, zoom: number): StaticRange | undefined {
  const view = scroller.getBoundingClientRect()
  const from = view.top + CARD_ROOM * zoom
  const probe = document.createRange()
  let [low, high] = [0, ranges.length]
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    if (boxNear(ranges[middle], view, probe).top >= from) high = middle
    else low = middle + 1
  }
  return ranges[low] ?? ranges.at(-1)
}

/**
 * Where a match is, or its block, where that is out of sight in a text that is written in: there it would have to be laid out to be
 * measured.
 */
export function boxNear(range: StaticRange, view: DOMRect, probe: Range): DOMRect {
  const block = range.startContainer.parentElement?.closest('.ProseMirror > *')?.getBoundingClientRect()
  return block && (block.bottom < view.top || block.top > view.bottom) ? block : liveRange(range, probe).getBoundingClientRect()
}

/** What was out of sight gets its real height only when it is come to, which moves the match once more. */
const SETTLING_FRAMES = 3

/** Brings a match to the middle, unless it is in view. */
function reveal(match: Range, scroller: HTMLElement, zoom: number, framesLeft = SETTLING_FRAMES): void {
  // Code that is coloured as it comes near is drawn anew, and the old words are nowhere.
  if (match.collapsed) return
  if (framesLeft) requestAnimationFrame(() => match.startContainer.isConnected && reveal(match, scroller, zoom, framesLeft - 1))
  const wasShown = isShown(match, scroller, zoom)
  // A long line of code scrolls by itself.
  match.startContainer.parentElement?.scrollIntoView({ behavior: 'instant', block: 'nearest', inline: 'nearest' })
  if (wasShown) return
  const view = scroller.getBoundingClientRect()
  const box = match.getBoundingClientRect()
  scroller.scrollBy({ behavior: 'instant', top: ((box.top + box.bottom) / 2 - (view.top + view.bottom) / 2) / zoom })
}
