import { useDeferredValue, type ReactNode } from 'react'

/** Lets all that stands around it be drawn first, and follows a frame later. */
export const AfterFirstDraw = ({ children }: { children: ReactNode }) => (useDeferredValue(true, false) ? children : null)
