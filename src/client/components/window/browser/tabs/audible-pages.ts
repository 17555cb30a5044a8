import { atom } from 'jotai'

/** The pages that the person hears. They are told once the window has its browser. */
export const audiblePagesAtom = atom<ReadonlySet<string>>(new Set<string>())
