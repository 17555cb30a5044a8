import { createContext, useContext } from 'react'

/**
 * Stops the transcript around a control from following its newest line. Does nothing outside a transcript. Call it before a control opens
 * or enlarges something, or the growth would pull the row away from under the pointer.
 */
export const TranscriptScrollContext = createContext<() => void>(() => {})
export const useReleaseAutoScroll = (): (() => void) => useContext(TranscriptScrollContext)
