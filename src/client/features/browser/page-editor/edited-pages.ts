import { atom } from 'jotai'

/** The page tabs that are being edited. Others have no entry. */
export const pageEditTabsAtom = atom<Readonly<Record<string, true>>>({})
