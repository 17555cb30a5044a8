import { atom, getDefaultStore, type createStore } from 'jotai'
import { setupUpAtom } from '../../common/base/setup-up.ts'
import { isTypingTarget } from '../../kit/tools/is-typing-target.ts'
import { holdTyping, leaveHeldTyping } from '@tesselwick/desktop/page/hold-typing.ts'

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

/** Selects the words in the menu that is open over the window. Returns false if there are none. */
let selectWords: (() => boolean) | undefined

/** Called by the open menu once it is drawn. Returns a function that undoes this. */
export function registerOpenCommandMenu(select: () => boolean): () => void {
  selectWords = select
  return () => void (selectWords = undefined)
}

/** While the page is visible, the keyboard shortcut focuses its own menu. Returns a function that undoes this. */
export function registerInPageCommandMenu(menu: InPageCommandMenu): () => void {
  inPage.add(menu)
  return () => void inPage.delete(menu)
}

/**
 * Opens the command menu, or closes an empty one. With words in it, the person wants to search for something else, so the next ones replace
 * them.
 */
export function toggleCommandMenu(store: Store = getDefaultStore()): void {
  // What comes next is for the search, also if what was last chosen there is still opening.
  leaveHeldTyping()
  const isOpen = store.get(commandMenuOpenAtom)
  const own = isOpen || store.get(setupUpAtom) ? undefined : Array.from(inPage).find(({ element }) => isInView(element()))
  if (own) return own.focus()
  if (isOpen && selectWords?.()) return
  store.set(commandMenuOpenAtom, !isOpen)
  // Right after the start, the menu may still have to be loaded.
  if (store.get(commandMenuOpenAtom)) holdTyping({ isFor: isTypingTarget, withinMs: LOADED_WITHIN_MS })
}

/** A page behind a dialog doesn't count as visible. */
const isInView = (element: Element | null) =>
  Boolean(element?.checkVisibility({ visibilityProperty: true })) && !element?.closest('[inert], [aria-hidden=true]')
