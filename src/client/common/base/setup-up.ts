import { atom } from 'jotai'

/** Whether first-run setup covers the window. Setup sets this while it shows a step. */
export const setupUpAtom = atom(false)
