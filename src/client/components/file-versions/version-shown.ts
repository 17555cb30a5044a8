import { createContext, useContext } from 'react'

/** Which version of a file the views below draw. */
type ShownVersionFacts = { line: string; name: string; number: number; size: number }
export const ShownVersionContext = createContext<ShownVersionFacts | undefined>(undefined)
export const useVersionShown = (): ShownVersionFacts | undefined => useContext(ShownVersionContext)
