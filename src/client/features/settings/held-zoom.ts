import { atom } from 'jotai'

/** The size that Settings keeps while the pointer is on its zoom buttons, so that these stay under it. The app behind it changes at once. */
export const heldZoomAtom = atom<number | undefined>(undefined)
