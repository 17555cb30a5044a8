import { createContext, useContext } from 'react'

/** The version of a file that the views inside show. */
type ShownVersionFacts = { line: string; name: string; number: number; size: number }
export const ShownVersionContext = createContext<ShownVersionFacts | undefined>(undefined)
export const useVersionShown = (): ShownVersionFacts | undefined => useContext(ShownVersionContext)
