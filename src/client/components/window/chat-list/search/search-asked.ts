import { atom } from 'jotai'

/** Set from anywhere in the window to have the chats searched. */
export const chatSearchAskedAtom = atom(false)
