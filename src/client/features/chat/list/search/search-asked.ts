import { atom } from 'jotai'

/** Set this from anywhere in the window to open the search for chats. */
export const chatSearchAskedAtom = atom(false)
