import { createContext, useContext } from 'react'

const FloatingContext = createContext(false)
/** Wraps the content of a small window. */
export const FloatingProvider = FloatingContext.Provider
export const useIsFloating = (): boolean => useContext(FloatingContext)
