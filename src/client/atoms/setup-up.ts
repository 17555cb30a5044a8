import { atom } from 'jotai'

/** Whether first-run setup is drawn over the window. It sets this for as long as it shows a step. */
export const setupUpAtom = atom(false)
