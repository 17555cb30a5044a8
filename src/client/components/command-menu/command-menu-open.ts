import { atom, getDefaultStore, type createStore } from 'jotai'
import { setupUpAtom } from '../../atoms/setup-up.ts'

type Store = ReturnType<typeof createStore>
/** A command menu that a page holds in itself, as a new tab does. */
type InPageCommandMenu = { element: () => Element | null; focus: () => void }

const askedAtom = atom(false)
/** Whether the command menu lies over the window. It stays shut while first-run setup is up. */
export const commandMenuOpenAtom = atom(
  (get) => get(askedAtom) && !get(setupUpAtom),
  (get, set, isOpen: boolean) => set(askedAtom, isOpen && !get(setupUpAtom)),
)

const inPage = new Set<InPageCommandMenu>()

/** While the page is in view, the chord goes to its own menu. Answers how to take it back. */
export function registerInPageCommandMenu(menu: InPageCommandMenu): () => void {
  inPage.add(menu)
  return () => void inPage.delete(menu)
}

export function toggleCommandMenu(store: Store = getDefaultStore()): void {
  const isOpen = store.get(commandMenuOpenAtom)
  const own = isOpen || store.get(setupUpAtom) ? undefined : Array.from(inPage).find(({ element }) => isInView(element()))
  if (own) own.focus()
  else store.set(commandMenuOpenAtom, !isOpen)
}

/** Nothing behind a dialog is in view. */
const isInView = (element: Element | null) =>
  Boolean(element?.checkVisibility({ visibilityProperty: true })) && !element?.closest('[inert], [aria-hidden=true]')
