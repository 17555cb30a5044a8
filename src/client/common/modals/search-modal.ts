import { atom, getDefaultStore } from 'jotai'

/** The words that the window's search opened with, while it is open. */
export const searchModalAtom = atom<string>()

export const openSearch = (words: string): void => getDefaultStore().set(searchModalAtom, words)
