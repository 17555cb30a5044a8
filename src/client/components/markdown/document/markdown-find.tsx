import {
  useContext,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type Ref,
  type RefObject,
} from 'react'
import { createPortal, flushSync } from 'react-dom'
import { AppZoomContext } from '../../../hooks/use-app-zoom-style.ts'
import { liveRange, useFindHighlights } from '../../../lib/find-highlights.ts'
import { useFindTarget } from '../../../lib/find-target.ts'
import { FindRow } from '../../transcript/find/find-row.tsx'
import { keptPlace } from '../../transcript/find/step-find.ts'

type MarkdownFindProps = {
  /** The drawn document alone: what lies around it is not searched. */
  contentRef: RefObject<HTMLElement | null>
  scrollRef: RefObject<HTMLElement | null>
}

/** Finds in a document's drawn text. The document itself is left as it is, so that an editor can go on in it. */
export function MarkdownFind({ contentRef, scrollRef }: MarkdownFindProps) {
  const [searched, setSearched] = useState<Searched>()
  const card = useRef<FindCardHandle>(null)
  const open = () => {
    const [content, scroller] = [contentRef.current, scrollRef.current]
    if (card.current) card.current.focus()
    else if (content && scroller?.parentElement) {
      const beside = scroller.parentElement
      // The field has the keyboard before the next key comes.
      flushSync(() => setSearched({ beside, content, scroller }))
    }
  }
  useFindTarget({
    anchor: scrollRef,
    findAgain: (isForward) => (card.current ? card.current.step(isForward) : open()),
    openFind: open,
  })
  return searched && <FindCard {...searched} onClose={() => setSearched(undefined)} ref={card} />
}

type Searched = {
  /** Holds the scroller, and takes the card: the browser would scroll to a field that is written in. */
  beside: HTMLElement
  content: HTMLElement
  scroller: HTMLElement
}
type FindCardHandle = { focus: () => void; step: (isForward: boolean) => void }
type FindCardProps = Searched & { onClose: () => void; ref: Ref<FindCardHandle> }

function FindCard({ beside, content, onClose, ref, scroller }: FindCardProps) {
  const zoom = useContext(AppZoomContext)
  const field = useRef<HTMLInputElement>(null)
  const [words, setWords] = useState('')
  const [current, setCurrent] = useState<Range>()
  const [active, setActive] = useState(0)
  const ranges = useFindHighlights(content, words, active)
  const activeNow = keptPlace(ranges, current)
  if (activeNow !== active) setActive(activeNow)

  const show = (place: StaticRange | undefined) => {
    const match = place && liveRange(place)
    setCurrent(match)
    if (match) reveal(match, scroller, zoom)
  }
  // What is found for new words begins at the match before, or else where the person reads. The same words found anew, in a text that changed, move nothing.
  const isNewSearch = useRef(false)
  const begin = useEffectEvent(() => {
    if (!isNewSearch.current || !ranges.length) return
    isNewSearch.current = false
    const isReading = current !== undefined && isShown(current, scroller, zoom)
    show(isReading ? ranges[activeNow] : firstShown(ranges, scroller, zoom))
  })
  useEffect(() => begin(), [ranges])

  const focus = () => {
    field.current?.focus()
    field.current?.select()
  }
  const step = (isForward: boolean) => ranges.length && show(ranges.at((activeNow + (isForward ? 1 : -1)) % ranges.length))
  useImperativeHandle(ref, () => ({ focus, step }))
  useLayoutEffect(() => focus(), [])
  return createPortal(
    <>
      <FindRow
        className="absolute top-2 right-4 z-20"
        found={!words ? '' : ranges.length ? `${activeNow + 1} of ${ranges.length}` : 'No matches'}
        hasMatches={ranges.length > 0}
        label="Find in this document"
        onClose={onClose}
        onStep={step}
        onWords={(next) => {
          isNewSearch.current = true
          setWords(next)
        }}
        ref={field}
        words={words}
      />
      <MatchTicks ranges={ranges} scroller={scroller} />
    </>,
    beside,
  )
}

/** The room that the card takes from the top of the view. */
const CARD_ROOM = 56

function isShown(match: Range, scroller: HTMLElement, zoom: number): boolean {
  const view = scroller.getBoundingClientRect()
  const { bottom, top } = match.getBoundingClientRect()
  return top >= view.top + CARD_ROOM * zoom && bottom <= view.bottom
}

/** The first match in view or below it, else the last one above. */
function firstShown(ranges: readonly StaticRange[], scroller: HTMLElement, zoom: number): StaticRange | undefined {
  const from = scroller.getBoundingClientRect().top + CARD_ROOM * zoom
  const probe = document.createRange()
  return ranges.find((range) => liveRange(range, probe).getBoundingClientRect().top >= from) ?? ranges.at(-1)
}

/** Brings a match to the middle, unless it is in view. */
function reveal(match: Range, scroller: HTMLElement, zoom: number): void {
  const wasShown = isShown(match, scroller, zoom)
  // A long line of code scrolls by itself.
  match.startContainer.parentElement?.scrollIntoView({ behavior: 'instant', block: 'nearest', inline: 'nearest' })
  if (wasShown) return
  const view = scroller.getBoundingClientRect()
  const box = match.getBoundingClientRect()
  scroller.scrollBy({ behavior: 'instant', top: ((box.top + box.bottom) / 2 - (view.top + view.bottom) / 2) / zoom })
}

const TICK_COLOR = 'rgb(234 179 8)'
/** More would run into each other. */
const MAX_TICKS = 400

/** Where the matches lie in the whole document, beside its scroll bar. */
function MatchTicks({ ranges, scroller }: { ranges: readonly StaticRange[]; scroller: HTMLElement }) {
  const [places, setPlaces] = useState<readonly number[]>([])
  useEffect(() => {
    const measure = () => {
      const { clientHeight, scrollHeight } = scroller
      const view = scroller.getBoundingClientRect()
      const scale = view.height / scroller.offsetHeight || 1
      const each = Math.ceil(ranges.length / MAX_TICKS)
      const probe = document.createRange()
      const tops = ranges
        .filter((_, index) => index % each === 0)
        .map((range) => (liveRange(range, probe).getBoundingClientRect().top - view.top) / scale + scroller.scrollTop)
      setPlaces([...new Set(tops.map((top) => Math.round((top / scrollHeight) * clientHeight)))])
    }
    const observer = new ResizeObserver(measure)
    for (const element of [scroller, ...scroller.children]) observer.observe(element)
    return () => observer.disconnect()
  }, [ranges, scroller])
  return places.map((place) => (
    <i
      aria-hidden
      className="pointer-events-none absolute right-0 z-10 h-0.5 w-2"
      key={place}
      style={{ background: TICK_COLOR, top: place }}
    />
  ))
}
