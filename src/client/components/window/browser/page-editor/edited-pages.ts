import { atom } from 'jotai'

/** The page tabs that are being edited. One that is not has no entry. */
export const pageEditTabsAtom = atom<Readonly<Record<string, true>>>({})
