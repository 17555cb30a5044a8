import { atom, getDefaultStore, type createStore } from 'jotai'
import { setupUpAtom } from '../../common/base/setup-up.ts'
import { isTypingTarget } from '../../kit/tools/is-typing-target.ts'
import { holdTyping } from '../../kit/keyboard-focus/hold-typing.ts'

const LOADED_WITHIN_MS = 3000

type Store = ReturnType<typeof createStore>
/** A command menu that is part of a page, as in a new tab. */
type InPageCommandMenu = { element: () => Element | null; focus: () => void }

const askedAtom = atom(false)
/** Whether the command menu is open over the window. It can't open during first-run setup. */
export const commandMenuOpenAtom = atom(
  (get) => get(askedAtom) && !get(setupUpAtom),
  (get, set, isOpen: boolean) => set(askedAtom, isOpen && !get(setupUpAtom)),
)

const inPage = new Set<InPageCommandMenu>()

/** While the page is visible, the keyboard shortcut focuses its own menu. Returns a function that undoes this. */
export function registerInPageCommandMenu(menu: InPageCommandMenu): () => void {
  inPage.add(menu)
  return () => void inPage.delete(menu)
}

export function toggleCommandMenu(store: Store = getDefaultStore()): void {
  const isOpen = store.get(commandMenuOpenAtom)
  const own = isOpen || store.get(setupUpAtom) ? undefined : Array.from(inPage).find(({ element }) => isInView(element()))
  if (own) return own.focus()
  store.set(commandMenuOpenAtom, !isOpen)
  // Right after the start, the menu may still have to be loaded.
  if (store.get(commandMenuOpenAtom)) holdTyping({ isFor: isTypingTarget, withinMs: LOADED_WITHIN_MS })
}

/** A page behind a dialog doesn't count as visible. */
const isInView = (element: Element | null) =>
  Boolean(element?.checkVisibility({ visibilityProperty: true })) && !element?.closest('[inert], [aria-hidden=true]')
