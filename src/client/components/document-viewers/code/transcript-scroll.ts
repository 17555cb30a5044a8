import { createContext, useContext } from 'react'

/**
 * Stops the transcript around a control from following its newest line; nothing elsewhere. A control that opens or enlarges
 * something calls it first: the growth would pull the row away from under the pointer.
 */
export const TranscriptScrollContext = createContext<() => void>(() => {})
export const useReleaseAutoScroll = (): (() => void) => useContext(TranscriptScrollContext)
