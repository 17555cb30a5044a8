import { atom } from 'jotai'
import { matchScreen } from '../../../../shared/screen-routes.ts'

const heldAtom = atom<string | undefined>(undefined)

/** The chat that the window had up last. It is told each address at which the window stands. */
export const lastChatAtom = atom(
  (get) => get(heldAtom),
  (_get, set, href: string) => {
    const screen = matchScreen(href)
    if (screen.kind === 'chat') set(heldAtom, screen.chat)
    // There leads the way from a chat that was deleted, too.
    else if (screen.kind === 'inbox') set(heldAtom, undefined)
  },
)
