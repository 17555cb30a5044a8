import { atom } from 'jotai'

/** Keeps room for the window's buttons in its bar, also where the system draws them elsewhere. Kept nowhere. */
export const forceWindowControlsAtom = atom(false)
