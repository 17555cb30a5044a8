import { atom } from 'jotai'

/** Drafts that are deleted once the person can no longer undo it. */
export const discardedAtom = atom<ReadonlySet<string>>(new Set<string>())
