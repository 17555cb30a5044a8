import { atom, type createStore } from 'jotai'
import type { ComposerSnapshot } from '../composer/composer-box.ts'
import type { SentWords } from '../../../common/chats/contexts.ts'

/** The state of the new chat in one tab. */
type NewChatBox = {
  /** Null while nothing is written. */
  draftId: string | null
  /** The project chosen for new chats in this tab. */
  projectId?: string
}

/** By strip tab. */
export const newChatBoxesAtom = atom<Readonly<Record<string, NewChatBox>>>({})

/** By strip tab: saves words that its box has just got. Returns their draft, which the tab doesn't know yet if it is new. */
export const savesOfBoxes = new Map<string, () => string | undefined>()

type Store = Pick<ReturnType<typeof createStore>, 'set'>

/** Connects a tab's box with a draft. Pending text is saved to that draft once the tab is at the draft's address, too. */
export const bindBox = (store: Store, tabId: string, draftId: string | null): void =>
  store.set(newChatBoxesAtom, (boxes) => ({ ...boxes, [tabId]: { ...boxes[tabId], draftId } }))

/** The last content of each draft's composer. It includes more than the draft's file, such as pasted pictures. */
export const draftSnapshotsAtom = atom<Readonly<Record<string, ComposerSnapshot>>>({})

/** The message that has just started each chat. The chat's screen shows it until the message itself arrives. */
export const sentWordsAtom = atom<Readonly<Record<string, SentWords>>>({})
