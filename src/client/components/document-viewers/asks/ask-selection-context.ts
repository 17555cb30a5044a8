import { createContext, useContext } from 'react'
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

type AskSelectionOffers = {
  /** Floats the Ask button over a selection that the viewer keeps itself. Nothing takes the button back. */
  present: (offer?: SelectionOffer) => void
}

export const AskSelectionContext = createContext<AskSelectionOffers | undefined>(undefined)

/** Nothing where no question can be taken, such as in a glance at a file. */
export const useAskSelection = (): AskSelectionOffers | undefined => useContext(AskSelectionContext)
