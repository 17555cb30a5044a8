import { createContext, useContext } from 'react'
import type { Place } from '../screen-names/places.ts'

/** What the window's shell offers to the screens inside it. Other modules extend this type. */
export type Shell = {
  goToPlace: (place: Place, asked?: { newTab?: boolean }) => void
}

export const ShellContext = createContext<Shell | null>(null)

export function useShell(): Shell {
  const shell = useContext(ShellContext)
  if (!shell) throw new Error('useShell is only for screens of the workspace window')
  return shell
}
