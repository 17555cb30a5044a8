import { useEffect, useEffectEvent, useMemo, useRef, useState, type ReactNode } from 'react'
import { useIsActiveTab } from '../../../../kit/hooks/active-tab.ts'
import { isCommentChord } from '../../../../kit/tools/comment-chord.ts'
import { useAskRevealer } from '../../../../common/comments/comment-revealers.ts'
import { useAskCard } from '../../../../common/comments/use-comment-card.tsx'
import { useMoveAsks } from '../../../../common/comments/use-move-comments.ts'
import { AskButton } from './comment-button.tsx'
import { AskSelectionContext, type CommentSelectionOffers, type SelectionOffer, type ViewerPlaces } from './comment-selection-context.ts'
import { locateInMarkup, pageInView } from './locate-in-markup.ts'
import { usePageSelection } from './use-page-selection.ts'

type AskSelectionProps = {
  path: string
  children: ReactNode
  /** Describes in words where a selection is, or returns undefined if it can't be asked about. */
  locate?: (range: Range) => string | undefined
  /** The viewer marks the places of asks itself, and also finds them again. */
  hasOwnMarks?: boolean
}

/** Lets the person ask about what they select in a read-only document. */
export function AskSelection(props: AskSelectionProps) {
  // Where no composer can take an ask, such as in a chat's draft, show the viewer alone.
  return useMoveAsks().canMove ? <AskableDocument {...props} /> : props.children
}

function AskableDocument({ children, hasOwnMarks = false, locate = locateInMarkup, path }: AskSelectionProps) {
  const content = useRef<HTMLDivElement>(null)
  const { begin, card } = useAskCard(path)
  const [offer, present] = useState<SelectionOffer>()
  const isUp = useIsActiveTab()
  const viewer = useRef<ViewerPlaces>({})
  /** A place that a link leads to, until the viewer has drawn the document. */
  const awaited = useRef<string>(undefined)
  const offers = useMemo(
    (): CommentSelectionOffers => ({
      ask({ location, quote, reference }, onStaged) {
        present(undefined)
        begin({ excerpt: quote, reference, target: location, ...(onStaged && { onStaged }) })
      },
      present,
      tie(places) {
        viewer.current = places
        if (places.show && awaited.current !== undefined) places.show(awaited.current)
        if (places.show) awaited.current = undefined
        return () => void (viewer.current = viewer.current === places ? {} : viewer.current)
      },
    }),
    [begin],
  )
  usePageSelection({ content, locate, present })

  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const at = document.activeElement
    if (!isCommentChord(event) || !isUp || !content.current) return
    // Ignore the shortcut unless the focus is in the document or on an element around it.
    if (at && !content.current.contains(at) && !at.contains(content.current)) return
    const asked = offer ?? viewer.current.offerByKey?.() ?? offerOfPage(content.current)
    if (!asked) return
    event.preventDefault()
    event.stopPropagation()
    offers.ask(asked)
  })
  useEffect(() => {
    const hear = (event: KeyboardEvent) => onKey(event)
    // Listen before the viewers' components do: they stop some keys from going further.
    document.addEventListener('keydown', hear, { capture: true })
    return () => document.removeEventListener('keydown', hear, { capture: true })
  }, [])
  useAskRevealer(
    path,
    hasOwnMarks
      ? undefined
      : ({ target }) => {
          if (viewer.current.show) viewer.current.show(target)
          else awaited.current = target
        },
  )
  return (
    <AskSelectionContext value={offers}>
      <div className="contents" ref={content}>
        {children}
      </div>
      {offer && isUp && <AskButton onAsk={() => offers.ask(offer)} onDismiss={() => present(undefined)} reference={offer.reference} />}
      {card}
    </AskSelectionContext>
  )
}

/** With the keyboard alone nobody can select anything in such a document, so the question is about the page in view. */
function offerOfPage(content: Element): SelectionOffer | undefined {
  const page = pageInView(content)
  if (!page) return undefined
  const { element, location } = page
  // Place the card beside the page's first visible line, not over its edge.
  const getBoundingClientRect = () => {
    const { left, top, width } = element.getBoundingClientRect()
    return new DOMRect(left + width / 8, Math.max(top, innerHeight / 4), 0, 0)
  }
  return { location, quote: Promise.resolve(''), reference: { contextElement: element, getBoundingClientRect } }
}
