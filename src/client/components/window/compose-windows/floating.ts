import { createContext, useContext } from 'react'

const FloatingContext = createContext(false)
/** Around what stands in a small window over the others. */
export const FloatingProvider = FloatingContext.Provider
export const useIsFloating = (): boolean => useContext(FloatingContext)
