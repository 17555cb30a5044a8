import { atom } from 'jotai'

/** Drafts that go once nobody can take that back any more. */
export const discardedAtom = atom<ReadonlySet<string>>(new Set<string>())
