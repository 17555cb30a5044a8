import { atom } from 'jotai'

/** Leaves room for the window's buttons in its bar, even if the system draws them elsewhere. Not stored. */
export const forceWindowControlsAtom = atom(false)
