import { useEffect, useImperativeHandle, useLayoutEffect, useRef, useState, type Ref, type RefObject } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { useFindTarget } from '../../../kit/find/find-target.ts'
import { FindRow } from '../../../kit/find/find-row.tsx'
import { focusedField, focusLeftField } from '../../../kit/keyboard-focus/screen-home.ts'
import { matchBounds, useTextFind } from './use-text-find.ts'

type MarkdownFindProps = {
  /** The document itself. Nothing around it is searched. */
  contentRef: RefObject<HTMLElement | null>
  scrollRef: RefObject<HTMLElement | null>
}

/** Searches the visible text of a document. The document isn't changed, so it can be edited meanwhile. */
export function MarkdownFind({ contentRef, scrollRef }: MarkdownFindProps) {
  const [searched, setSearched] = useState<Searched>()
  const card = useRef<FindCardHandle>(null)
  const open = () => {
    const [content, scroller] = [contentRef.current, scrollRef.current]
    if (card.current) card.current.focus()
    else if (content && scroller?.parentElement) {
      const beside = scroller.parentElement
      // Rendered synchronously, so that the field has the focus before the next key.
      flushSync(() => setSearched({ beside, content, scroller, written: focusedField() }))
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
  /**
   * The scroller's parent, which contains the search card. Inside the scroller, typing in the field would make the browser scroll to it.
   */
  beside: HTMLElement
  content: HTMLElement
  scroller: HTMLElement
  /** Where the person wrote before. */
  written: HTMLElement | undefined
}
type FindCardHandle = { focus: () => void; step: (isForward: boolean) => void }
type FindCardProps = Searched & { onClose: () => void; ref: Ref<FindCardHandle> }

function FindCard({ beside, content, onClose, ref, scroller, written }: FindCardProps) {
  const field = useRef<HTMLInputElement>(null)
  const { match, ranges, step, ...find } = useTextFind({ content, scroller })
  const focus = () => {
    field.current?.focus()
    field.current?.select()
  }
  useImperativeHandle(ref, () => ({ focus, step }))
  useLayoutEffect(() => focus(), [])
  return createPortal(
    <>
      <FindRow
        {...find}
        className="absolute top-2 right-4 z-20"
        label="Find in this document"
        onClose={() => {
          // As in other editors, the person goes on at the match.
          if (document.activeElement === field.current && focusLeftField(written) && match && content.contains(written ?? null)) {
            getSelection()?.setBaseAndExtent(match.startContainer, match.startOffset, match.endContainer, match.endOffset)
            // The browser tells the editor of it only after the next key.
            document.dispatchEvent(new Event('selectionchange'))
          }
          onClose()
        }}
        onStep={step}
        ref={field}
      />
      <MatchTicks ranges={ranges} scroller={scroller} />
    </>,
    beside,
  )
}

const TICK_COLOR = 'rgb(234 179 8)'
/** More ticks would run into each other. */
const MAX_TICKS = 400

/** Marks the matches of the whole document beside its scroll bar. */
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
        .map((range) => (matchBounds(range, view, probe).top - view.top) / scale + scroller.scrollTop)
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
