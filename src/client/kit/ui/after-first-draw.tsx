import { useDeferredValue, type ReactNode } from 'react'

/** Renders its children a frame after everything around them. */
export const AfterFirstDraw = ({ children }: { children: ReactNode }) => (useDeferredValue(true, false) ? children : null)
