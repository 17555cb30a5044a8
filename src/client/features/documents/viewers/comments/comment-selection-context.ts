import { createContext, useContext, useEffect, useEffectEvent } from 'react'
import type { CommentReference } from '../../../../common/comments/comment-reference.ts'

/** A part of a document that the person selected, as its viewer describes it. */
export type SelectionOffer = {
  /** Where the selection is in the file, in words. */
  location: string
  quote: Promise<string>
  /** What the Ask button and the card are placed beside. */
  reference: CommentReference
}

/** What only the viewer knows about places in its document, because the page can't see them. */
export type ViewerPlaces = {
  /** Returns the current selection when the person asks with the keyboard. */
  offerByKey?: () => SelectionOffer | undefined
  /** Scrolls to a place, given its description in words. Give it only once the document is drawn and back where the person left it. */
  show?: (location: string) => void
}

export type CommentSelectionOffers = {
  /** Floats the Ask button over a selection that the viewer keeps itself. Call it without an offer to remove the button. */
  present: (offer?: SelectionOffer) => void
  /** Opens the card for a selection whose viewer has its own Ask button. `onStaged` receives the new ask's id. */
  ask: (offer: SelectionOffer, onStaged?: (id: string) => void) => void
  /** Registers what the viewer knows. Call the returned function to remove it. */
  tie: (places: ViewerPlaces) => () => void
}

export const AskSelectionContext = createContext<CommentSelectionOffers | undefined>(undefined)

/** Returns undefined where no question can be asked, such as in a glance at a file. */
export const useAskSelection = (): CommentSelectionOffers | undefined => useContext(AskSelectionContext)

/** For a viewer that finds the places in its document itself. */
export function useCommentPlaces({ offerByKey, show }: ViewerPlaces): void {
  const tie = useAskSelection()?.tie
  const offer = useEffectEvent(() => offerByKey?.())
  const reveal = useEffectEvent((location: string) => show?.(location))
  const [canOffer, canShow] = [offerByKey !== undefined, show !== undefined]
  useEffect(
    () => tie?.({ ...(canOffer && { offerByKey: () => offer() }), ...(canShow && { show: (location) => reveal(location) }) }),
    [canOffer, canShow, tie],
  )
}
