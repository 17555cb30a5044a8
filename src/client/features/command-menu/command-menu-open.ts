import { atom, getDefaultStore, type createStore } from 'jotai'
import { setupUpAtom } from '../../common/base/setup-up.ts'
import { searchModalAtom } from '../../common/modals/search-modal.ts'
import { isTypingTarget } from '../../kit/tools/is-typing-target.ts'
import { holdTyping, leaveHeldTyping } from '@tesselwick/desktop/page/hold-typing.ts'

const LOADED_WITHIN_MS = 3000

type Store = ReturnType<typeof createStore>

/** Whether the command menu is open over the window. It can't open during first-run setup. */
export const commandMenuOpenAtom = atom(
  (get) => get(searchModalAtom) !== undefined && !get(setupUpAtom),
  (get, set, isOpen: boolean) => set(searchModalAtom, isOpen && !get(setupUpAtom) ? '' : undefined),
)

/** Selects the words in the menu that is open over the window. Returns false if there are none. */
let selectWords: (() => boolean) | undefined

/** Called by the open menu once it is drawn. Returns a function that undoes this. */
export function registerOpenCommandMenu(select: () => boolean): () => void {
  selectWords = select
  return () => void (selectWords = undefined)
}

/**
 * Opens the command menu, or closes an empty one. With words in it, the person wants to search for something else, so the next ones replace
 * them.
 */
export function toggleCommandMenu(store: Store = getDefaultStore()): void {
  // What comes next is for the search, also if what was last chosen there is still opening.
  leaveHeldTyping()
  const isOpen = store.get(commandMenuOpenAtom)
  if (isOpen && selectWords?.()) return
  store.set(commandMenuOpenAtom, !isOpen)
  // Right after the start, the menu may still have to be loaded.
  if (store.get(commandMenuOpenAtom)) holdTyping({ isFor: isTypingTarget, withinMs: LOADED_WITHIN_MS })
}
