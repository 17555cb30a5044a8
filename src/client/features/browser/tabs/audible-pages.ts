import { atom } from 'jotai'

/** The pages that are playing sound. Empty until the window has started its browser. */
export const audiblePagesAtom = atom<ReadonlySet<string>>(new Set<string>())
