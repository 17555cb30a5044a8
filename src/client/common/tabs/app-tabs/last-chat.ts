import { atom } from 'jotai'
import { matchScreen } from '../../../../shared/screen-routes.ts'

const heldAtom = atom<string | undefined>(undefined)

/** The chat that the window showed last. Set it to each address that the window goes to. */
export const lastChatAtom = atom(
  (get) => get(heldAtom),
  (_get, set, href: string) => {
    const screen = matchScreen(href)
    if (screen.kind === 'chat') set(heldAtom, screen.chat)
    // Deleting a chat also leads to the inbox.
    else if (screen.kind === 'inbox') set(heldAtom, undefined)
  },
)
