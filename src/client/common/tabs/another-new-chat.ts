import { atom } from 'jotai'

/** The strip tab that was asked for a new chat while it already showed one. The text there may not have a draft yet. */
export const anotherNewChatAtom = atom<{ tabId: string } | undefined>(undefined)
