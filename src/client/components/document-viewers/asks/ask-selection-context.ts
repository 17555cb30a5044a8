import { createContext, useContext, useEffect, useEffectEvent } from 'react'
import type { AskReference } from '../../window/asks/ask-reference.ts'

/** A part of a document that the person selected, as its viewer hands it over. */
export type SelectionOffer = {
  /** Where in the file, in words. */
  location: string
  /** The selected words. */
  quote: Promise<string>
  /** What the Ask button and the card stand beside. */
  reference: AskReference
}

/** What a viewer knows of places that the page cannot see. */
export type ViewerPlaces = {
  /** What is selected when the person asks by keyboard. */
  offerByKey?: () => SelectionOffer | undefined
  /** Shows a place again, by its words. */
  show?: (location: string) => void
}

export type AskSelectionOffers = {
  /** Floats the Ask button over a selection that the viewer keeps itself. Nothing takes the button back. */
  present: (offer?: SelectionOffer) => void
  /** Opens the card over a selection that has a button of its own. `onStaged` hears the new ask's id. */
  ask: (offer: SelectionOffer, onStaged?: (id: string) => void) => void
  /** Takes in what the viewer knows, until the answer is called. */
  tie: (places: ViewerPlaces) => () => void
}

export const AskSelectionContext = createContext<AskSelectionOffers | undefined>(undefined)

/** Nothing where no question can be taken, such as in a glance at a file. */
export const useAskSelection = (): AskSelectionOffers | undefined => useContext(AskSelectionContext)

/** For a viewer that finds its places itself. */
export function useAskPlaces({ offerByKey, show }: ViewerPlaces): void {
  const tie = useAskSelection()?.tie
  const offer = useEffectEvent(() => offerByKey?.())
  const reveal = useEffectEvent((location: string) => show?.(location))
  const [canOffer, canShow] = [offerByKey !== undefined, show !== undefined]
  useEffect(
    () => tie?.({ ...(canOffer && { offerByKey: () => offer() }), ...(canShow && { show: (location) => reveal(location) }) }),
    [canOffer, canShow, tie],
  )
}
